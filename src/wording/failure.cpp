#include "wording/failure.h"

#include <algorithm>

#include "base/engine_failure.h"
#include "base/failure_name.h"
#include "base/text.h"
#include "base/uuid.h"
#include "json/record.h"

namespace torvane::wording {

JSON_RECORD(Failure, required("code", &Failure::code), required("sentence", &Failure::sentence),
            required("nextStep", &Failure::next_step), required("actions", &Failure::actions),
            nullable("file", &Failure::file), required("details", &Failure::details));
JSON_RECORD(StoredFailure, required("code", &StoredFailure::code),
            required("message", &StoredFailure::message), optional("facts", &StoredFailure::facts));

namespace {

using enum FailureAction;

// What a failure is known by: a name that it got where it arose, or the code that callers know.
struct Reason {
  std::string_view name;

  Reason(FailureName failure) : name(name_of(failure)) {}
  Reason(FailureClass failure) : name(name_of(failure)) {}
  Reason(IoKind kind) : name(name_of(kind)) {}
  Reason(const char* code) : name(code) {}
};

// The first explanation counts of which one reason fits. Without a sentence of its own the
// message's stands.
struct Explanation {
  std::vector<Reason> reasons;
  std::string_view sentence;
  std::string_view next_step;
  std::vector<FailureAction> actions;
};

const std::vector<Explanation>& explanations() {
  using enum FailureName;
  using enum FailureClass;
  using enum IoKind;
  static const std::vector<Explanation> all = {
      {{kCancelled}, "任务已取消", "", {kContinue}},

      // Only the user can know
      {{kSmallImages}, "图片少于 30 张", "", {kNewCapture}},
      {{kImageOrder}, "无法确定这些图片是否按拍摄顺序排列", "", {kLookAgain}},
      {{kInputProjection}, "无法判断这是不是 360° 全景素材", "", {kLookAgain}},
      {{kPanorama}, "这是 360° 全景素材，不能作为普通素材使用", "", {kLookAgain}},
      {{kPanoramaFormat},
       "360° 全景视频必须是 MP4 文件",
       "请在相机的程序中把它导出为 MP4，或把 MOV 文件的扩展名改为 .mp4，然后再次添加。",
       {kShowFolder, kLookAgain}},
      {{kCameraRelation}, "补拍素材与原素材的拍摄设置相同吗？", "", {}},
      {{kModelCondition}, "原模型目前是什么情况？", "", {}},
      {{kSourceProject},
       "还没有查看要添加素材的项目",
       "请重新查看素材，然后再次添加。",
       {kLookAgain}},
      {{kSeveralCards}, "有多块显卡可以训练", "请选择一块。", {kOtherCard}},

      // Before what it may look like
      {{kOtherVersion},
       "这个项目由程序的另一个版本开始，当前版本无法继续",
       "请用最新版本继续，或重新生成模型。",
       {kContinue}},

      {{kUnreadableList}, "无法读取这份素材清单", "", {}},

      // Files and disks
      {{kDamagedRecords},
       "程序自己的一个文件已损坏",
       "请更正它，或把它移到别处，然后再试一次。已有的模型不受影响。",
       {kShowFolder}},
      {{kDamagedDocument, "INVALID_DATA"},
       "项目的一个文件已损坏",
       "请从备份中恢复它，或重新生成模型。",
       {kShowFolder}},
      {{kDamagedDatabase},
       "项目的数据库已损坏",
       "请从备份中恢复项目，或重新生成模型。",
       {kShowFolder}},
      {{kUnknownProject},
       "没有这个项目",
       "它可能已被删除。每个项目的 ID 都写在它文件夹中的 project.json 里。",
       {}},
      {{kUnfinishedSource},
       "只能向已完成的模型添加素材",
       "请先完成那个模型，或用全部素材重新生成一个。",
       {kNewCapture}},
      {{kIncompleteSource},
       "原项目的文件不完整或已被更改，无法向它添加素材",
       "请从备份中恢复它，或用全部素材重新生成一个模型。",
       {kShowFolder, kNewCapture}},
      {{kDamagedCopy},
       "原项目的副本已损坏，无法继续。原项目保持不变，请重新把新素材添加到原项目。",
       "",
       {kLookAgain}},
      {{kForeignModel},
       "final.ply 已被另一个模型替换，它会保持不变",
       "请把它移到别处，然后再试一次。",
       {kShowFolder, kContinue}},
      {{kDamagedEdits}, "保存的编辑已损坏，或不属于这个模型", "重置编辑后，模型会恢复原样。", {}},
      {{kLostImport, kExportRuns, kOtherDatabase, kOtherKeypoints}, "", "", {}},
      {{kDatabaseInUse},
       "另一个程序正在使用项目的数据库",
       "请关闭那个程序，然后再试一次。",
       {kContinue}},
      {{kEarlierPictures},
       "这个文件夹中已有图片，它们会保持不变",
       "每次输出都需要各自的新文件夹，例如 garden/frames 和 kitchen/frames。",
       {}},
      {{kNoFileManager}, "没有可以打开这个文件夹的程序", "", {}},
      {{kNotFound, kFilesystemLoop},
       "找不到这个文件或文件夹",
       "它可能被移动、改名或删除，或者它所在的磁盘没有连接。请把它放回原处，然后再试一次。",
       {kContinue, kLookAgain}},
      {{kNoFolder},
       "这个文件夹不存在，也没有权限新建它",
       "请连接它所在的磁盘，或选择另一个文件夹，然后再试一次。",
       {kContinue, kSettings}},
      {{kPermissionDenied},
       "没有读写这个文件或文件夹的权限",
       "请在文件管理器中更改权限，或选择另一个文件夹，然后再试一次。",
       {kShowFolder, kContinue}},
      {{kStorageFull, kQuotaExceeded, kWriteZero},
       "磁盘已满",
       "请腾出一些空间，然后再试一次。",
       {kShowFolder, kContinue}},
      {{kReadOnlyFilesystem}, "这个磁盘只能读取", "请选择另一个磁盘上的文件夹。", {kSettings}},
      {{kInputOutputError, kStaleNetworkFileHandle, kNotConnected},
       "磁盘没有响应，可能已断开或损坏",
       "请重新连接磁盘，或把文件复制到另一个磁盘，然后再试一次。",
       {kContinue}},
      {{kFileTooLarge},
       "这个磁盘的格式放不下这么大的文件",
       "请选择另一个磁盘上的文件夹。",
       {kSettings}},
      {{kAlreadyExists},
       "已有同名的文件或文件夹",
       "请选择另一个位置，或先把它移开。",
       {kShowFolder}},
      {{kNotADirectory},
       "这个位置在一个文件里面，而不是在文件夹里",
       "请选择另一个位置，或先把它移开。",
       {kShowFolder}},
      {{kInvalidFilename}, "这个名称太长", "请改用较短的名称，然后再试一次。", {kLookAgain}},
      {{kOutOfMemory, kTooManyOpenFiles},
       "内存不足",
       "请关闭其他程序，然后再试一次。",
       {kContinue}},
      {{kResourceBusy, kExecutableFileBusy},
       "另一个程序正在使用这个文件",
       "请关闭那个程序，然后再试一次。",
       {kContinue}},

      // Captures
      {{kTooFewPictures}, "这里的 JPG 或 PNG 图片不到 2 张", "", {kShowFolder, kLookAgain}},
      {{kUnreadableName},
       "这个名称含有无法识别的字符",
       "请重命名，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{kNoCapture},
       "没有指定素材",
       "请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。",
       {kLookAgain}},
      {{kUnusableFile},
       "这里不能使用这个文件",
       "请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。",
       {kLookAgain}},
      {{kIncompletePicture},
       "这张图片不完整，可能没有复制完",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{kUnreadablePicture}, "无法读取这张图片", "", {kShowFolder, kLookAgain}},
      {{kDamagedPicture},
       "这张图片已损坏",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{kSoundOnly}, "这个文件只有声音，没有画面", "请选择另一个视频。", {kShowFolder, kLookAgain}},
      {{kUnreadableVideo},
       "无法读取这个视频",
       "它可能没有复制完，或者不是视频。请重新复制，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{kIncompleteHistory},
       "旧任务的历史参数或初始化数据不完整，无法安全继续。原项目和已有结果保持不变。",
       "请从备份中恢复它，或重新生成模型。",
       {kNewCapture}},
      {{kChangedSourceProject},
       "要添加素材的项目已发生变化",
       "请重新查看素材，然后再次添加。",
       {kLookAgain}},
      {{kNoSourceProject},
       "要添加素材的项目已被删除或移动",
       "请从回收站恢复它，然后再试一次，或者用全部素材新建一个模型。",
       {kContinue, kNewCapture}},
      {{kChangedCaptures, "INPUT_CHANGED"},
       "素材文件已发生变化",
       "请重新查看素材，然后再次生成。",
       {kLookAgain, kContinue}},
      {{kMissingVideo},
       "这个视频的一部分没有加入模型，需要它的更多画面，但现在找不到它",
       "请把它放回原处或连接它所在的磁盘，然后继续。没有它也可以继续，但模型会缺少这一部分。",
       {kContinue}},

      // The machine
      {{kGenerationRuns}, "正在生成另一个模型", "完成后才能开始这一个。", {kShowRunning}},
      {{"GPU_SELECTION_UNAVAILABLE", "GPU_SELECTION_CHANGED"},
       "所选的显卡不可用",
       "请选择另一块显卡。",
       {kOtherCard}},
      {{kNoCard, "GPU_UNAVAILABLE"},
       "没有找到可以训练模型的显卡",
       "请更新显卡驱动，然后在设置中重新检查。",
       {kSettings}},
      {{kMissingEngine}, "缺少处理引擎", "请重新安装程序，或在设置中检查引擎。", {kSettings}},
      {{kBrokenEngine}, "处理引擎无法启动", "请重新安装程序，或在设置中检查引擎。", {kSettings}},

      // The way to the model
      {{kKilledEngine},
       "系统终止了处理引擎，很可能是因为内存不足",
       "请关闭其他程序，然后再试一次。如果再次发生，请减少图片或降低质量。",
       {kContinue, kNewCapture, kShowLog}},
      {{kUnusableCaptures}, "", "", {kNewCapture}},
      {{kUnconnectedCaptures},
       "新素材没有与原场景连接起来",
       "请多拍一些既有原场景、又有新内容的画面，然后再次添加。",
       {kNewCapture}},
      {{kUnknownLens},
       "无法确定拍摄这些图片的镜头",
       "运动相机的广角画面弯曲得太厉害。请将相机的视野设为“线性”或更窄，然后重新拍摄。",
       {kNewCapture}},
      {{kMapperSource, kNoUsableModel},
       "能连接在一起的图片太少",
       "这些图片的共同内容太少，或者都是在同一个位置拍摄的。请在光线充足时绕着场景慢慢走，让每张图"
       "片都"
       "包含前一张的大部分内容。",
       {kNewCapture}},
      {{kMapperStorage},
       "无法读写相机位置的文件",
       "请确认项目所在的磁盘已连接并有可用空间，然后再试一次。",
       {kContinue, kShowFolder, kShowLog}},
      {{kColmapCrash},
       "计算相机位置的程序意外终止",
       "请再试一次。如果再次发生，请减少图片或降低质量。",
       {kContinue, kShowLog, kSendReport}},
      {{kBrushOutOfMemory},
       "显卡内存不足",
       "请关闭使用显卡的其他程序，然后再试一次，或者降低质量。",
       {kContinue, kOtherCard, kShowLog}},
      {{kBrushResourceLimit},
       "模型超出了显卡的限制",
       "请降低质量，或选择另一块显卡。",
       {kOtherCard, kShowLog}},
      {{kBrushDeviceLost},
       "显卡在训练时断开了连接",
       "请再试一次。如果再次发生，请重新启动电脑或更新显卡驱动，或者选择另一块显卡或处理器。",
       {kContinue, kOtherCard, kSendReport}},
      {{kBrushGpu},
       "显卡无法完成训练",
       "请再试一次。如果再次发生，请重新启动电脑或更新显卡驱动，或者选择另一块显卡或处理器。",
       {kContinue, kOtherCard, kSendReport}},
      {{kBrushDataset},
       "无法完整读取训练图片",
       "请确认项目所在的磁盘已连接，然后再试一次。",
       {kContinue, kShowLog}},
      {{kModelNotSaved},
       "无法保存训练好的模型",
       "请确认项目所在的磁盘已连接并有可用空间，然后再试一次。",
       {kContinue, kShowFolder}},
      {{kEngineFailed},
       "这一步没有完成",
       "请再试一次。日志中有详细信息。",
       {kContinue, kShowLog, kSendReport}},
  };
  return all;
}

const Explanation* find_explanation(const std::vector<std::string>& names) {
  const auto fits = [&](const Reason& reason) {
    return std::ranges::count(names, reason.name) > 0;
  };
  const auto found = std::ranges::find_if(explanations(), [&](const Explanation& explanation) {
    return std::ranges::any_of(explanation.reasons, fits);
  });
  return found == explanations().end() ? nullptr : &*found;
}

// Of these the user knows only the folder. The names of nearly all have an id, as no name that a
// person gives has one.
bool is_own_hidden_file(std::string_view name) {
  constexpr size_t kIdLength = 36;
  if (!name.starts_with('.')) return false;
  for (size_t at = 1; at + kIdLength <= name.size(); ++at)
    if (Uuid::parse(name.substr(at, kIdLength))) return true;
  return name == ".cli-task-records";
}

// The program's own, beside all projects.
bool holds_records(const Path& document) {
  const std::string name = document.filename().native();
  return name == "settings.json" || name == "project-index.json" || name == "tasks.json" ||
         name == "mcp-exports.json" || document.parent_path().filename() == "phone-link";
}

std::string find_file(const Path& file, const Explanation* explanation) {
  // It would be this model's, not that of the one that is being made.
  if (explanation && explanation->actions == std::vector{kShowRunning}) return "";
  if (holds_records(file)) return file;  // to be moved away
  Path known;
  for (const Path& part : file) {
    if (is_own_hidden_file(part.native())) break;
    known /= part;
  }
  return shown(known);
}

// A sentence's end, or before the file that it is about.
std::string ended(std::string sentence, std::string_view file, Language language) {
  const bool chinese = language == Language::kChinese;
  if (file.empty() && (sentence.ends_with('?') || sentence.ends_with("？"))) return sentence;
  for (std::string_view end : {"。", "."})
    if (sentence.ends_with(end)) sentence.resize(sentence.size() - end.size());
  if (file.empty() || sentence.contains(file)) return sentence + (chinese ? "。" : ".");
  return fmt::format("{}{}{}", sentence, chinese ? "：" : ": ", file);
}

}  // namespace

std::string Failure::text() const {
  return next_step.empty() ? sentence : fmt::format("{}\n{}", sentence, next_step);
}

Failure explain(const StoredFailure& failure, Language language) {
  const FailureFacts facts = failure.facts.value_or(FailureFacts());
  // What it is named says more than its code.
  const Explanation* found = find_explanation(facts.names);
  if (!found) found = find_explanation({failure.code});
  if (found && holds_records(facts.file) && found == find_explanation({"damaged_document"}))
    found = find_explanation({"damaged_records"});
  const std::string file = find_file(facts.file, found);

  const size_t first_line = std::min(failure.message.find('\n'), failure.message.size());
  const std::string words =
      facts.words.empty() ? failure.message.substr(0, first_line) : facts.words;
  const std::string sentence(found && !found->sentence.empty() ? found->sentence : words);
  Failure explained{.code = failure.code,
                    .sentence = ended(translated(sentence, language), file, language)};
  if (!file.empty()) explained.file = file;
  if (sentence != words || failure.message.contains('\n'))
    explained.details = translated(words + failure.message.substr(first_line), language);
  if (found) {
    explained.next_step = translated(found->next_step, language);
    explained.actions = found->actions;
  }
  for (const std::string_view line : lines(facts.advice)) {
    const std::string advice = translated(line, language);
    if (explained.next_step.contains(advice)) continue;
    if (advice.contains(explained.next_step)) explained.next_step.clear();
    if (!explained.next_step.empty()) explained.next_step += '\n';
    explained.next_step += advice;
  }
  return explained;
}

Failure explain(const Error& error, Language language) {
  return explain({ServiceError(error).code, error.text(), error.facts()}, language);
}

Failure explain(const ServiceError& error, Language language) {
  if (!error.cause) return explain({error.code, error.message}, language);
  Failure explained = explain(*error.cause, language);
  explained.code = error.code;
  return explained;
}

}  // namespace torvane::wording
