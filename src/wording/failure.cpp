#include "wording/failure.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/engine_failure.h"
#include "base/text.h"
#include "base/uuid.h"
#include "json/record.h"
#include "wording/template.h"

namespace torvane::wording {

JSON_RECORD(Failure, required("code", &Failure::code), required("sentence", &Failure::sentence),
            required("nextStep", &Failure::next_step), required("actions", &Failure::actions),
            nullable("file", &Failure::file), required("details", &Failure::details));

namespace {

using enum FailureAction;

// The first explanation counts of which one reason fits: the failure's message, where "{file}"
// stands for the user's file, a line below it, the name of its IoKind or FailureClass, or its code.
// Without a sentence of its own the message's stands.
struct Explanation {
  std::vector<std::string_view> reasons;
  std::string_view sentence;
  std::string_view next_step;
  std::vector<FailureAction> actions;
};

const std::vector<Explanation>& explanations() {
  static const std::vector<Explanation> all = {
      {{"cancelled", "任务已取消"}, "任务已取消", "", {kContinue}},

      // Questions
      {{"question=small_images"}, "图片少于 30 张", "", {kNewCapture}},
      {{"question=image_order"}, "无法确定这些图片是否按拍摄顺序排列", "", {kLookAgain}},
      {{"question=input_projection"}, "无法判断这是不是 360° 全景素材", "", {kLookAgain}},
      {{"found=panorama"}, "这是 360° 全景素材，不能作为普通素材使用", "", {kLookAgain}},
      {{"--camera-relation is required for every ordinary source"},
       "补拍素材与原素材的拍摄设置相同吗？",
       "",
       {}},
      {{"--model-condition is required"}, "原模型目前是什么情况？", "", {}},
      {{"multiple GPUs are available; pass --gpu <device-id>. Options: {}"},
       "有多块显卡可以训练",
       "请用 --gpu 选择其中一块：{}",
       {kOtherCard}},

      // Files and disks
      {{"damaged records"},
       "程序自己的一个文件已损坏",
       "请把它移到别处，然后再试一次。已有的模型不受影响。",
       {kShowFolder}},
      {{"damaged document"},
       "项目的一个文件已损坏",
       "请从备份中恢复它，或重新生成模型。",
       {kShowFolder}},
      {{"COLMAP database validation failed: {}"},
       "项目的数据库已损坏",
       "请从备份中恢复项目，或重新生成模型。",
       {kShowFolder}},
      {{"项目索引中不存在该项目"},
       "没有这个项目",
       "它可能已被删除。每个项目的 ID 都写在它文件夹中的 project.json 里。",
       {}},
      {{"只有已完成且结果完整的项目可以进行高清补拍"},
       "只能向已完成的模型添加素材",
       "请先完成那个模型，或用全部素材重新生成一个。",
       {kNewCapture}},
      {{"原项目缺少相机重建数据库，无法进行增量补拍",
        "原项目的 COLMAP 专用图片不完整或与原始帧不一致，无法安全进行增量补拍",
        "原项目的 COLMAP 专用图片不完整或与原始帧不一致，无法安全进行增量补拍：{}",
        "项目缺少已准备图片数量", "Source georeference model identity changed",
        "Source sparse model identity changed", "Source image has no camera",
        "Source image/camera dimensions differ", "Source database/model camera identity differs",
        "Invalid source projection/camera mapping"},
       "原项目的文件不完整或已被更改，无法向它添加素材",
       "请从备份中恢复它，或用全部素材重新生成一个模型。",
       {kShowFolder, kNewCapture}},
      {{"Published final.ply does not belong to this publication attempt"},
       "final.ply 已被另一个模型替换，它会保持不变",
       "请把它移到别处，然后再试一次。",
       {kShowFolder, kContinue}},
      {{"COLMAP database has pending sidecar writes", "database is locked",
        "COLMAP database recovery cannot run while an engine is active"},
       "另一个程序正在使用项目的数据库",
       "请关闭那个程序，然后再试一次。",
       {kContinue}},
      {{"输出目录 {} 中已有图像；为避免混用残缺结果，任务已停止"},
       "输出文件夹旁边已有先前提取的图片，它们会保持不变",
       "每次输出都需要各自的新文件夹，例如 garden/frames 和 kitchen/frames。",
       {}},
      {{"NotFound", "FilesystemLoop", "输入不存在或不可访问", "本地输入不存在或不可访问",
        "拖入的素材不存在或无法访问：{}"},
       "找不到这个文件或文件夹",
       "它可能被移动、改名或删除，或者它所在的磁盘没有连接。请把它放回原处，然后再试一次。",
       {kContinue, kLookAgain}},
      {{"found=no_folder"},
       "这个文件夹不存在，也没有权限新建它",
       "请连接它所在的磁盘，或选择另一个文件夹，然后再试一次。",
       {kContinue, kSettings}},
      {{"PermissionDenied"},
       "没有读写这个文件或文件夹的权限",
       "请在文件管理器中更改权限，或选择另一个文件夹，然后再试一次。",
       {kShowFolder, kContinue}},
      {{"StorageFull", "QuotaExceeded", "WriteZero"},
       "磁盘已满",
       "请腾出一些空间，然后再试一次。",
       {kShowFolder, kContinue}},
      {{"ReadOnlyFilesystem"}, "这个磁盘只能读取", "请选择另一个磁盘上的文件夹。", {kSettings}},
      {{"InputOutputError", "StaleNetworkFileHandle", "NotConnected"},
       "磁盘没有响应，可能已断开或损坏",
       "请重新连接磁盘，或把文件复制到另一个磁盘，然后再试一次。",
       {kContinue}},
      {{"FileTooLarge"},
       "这个磁盘的格式放不下这么大的文件",
       "请选择另一个磁盘上的文件夹。",
       {kSettings}},
      {{"AlreadyExists"},
       "已有同名的文件或文件夹",
       "请选择另一个位置，或先把它移开。",
       {kShowFolder}},
      {{"NotADirectory"},
       "这个位置在一个文件里面，而不是在文件夹里",
       "请选择另一个位置，或先把它移开。",
       {kShowFolder}},
      {{"InvalidFilename"}, "这个名称太长", "请改用较短的名称，然后再试一次。", {kLookAgain}},
      {{"OutOfMemory", "TooManyOpenFiles"},
       "内存不足",
       "请关闭其他程序，然后再试一次。",
       {kContinue}},
      {{"ResourceBusy", "ExecutableFileBusy"},
       "另一个程序正在使用这个文件",
       "请关闭那个程序，然后再试一次。",
       {kContinue}},

      // Captures
      {{"每个图片集至少需要2张图片。", "图片序列文件夹中至少需要 2 张 JPG、JPEG 或 PNG 图片"},
       "这里的 JPG 或 PNG 图片不到 2 张",
       "",
       {kShowFolder, kLookAgain}},
      {{"名称含有无法识别的字符，请重命名后重试：{file}", "path contains invalid UTF-8 characters"},
       "这个名称含有无法识别的字符",
       "请重命名，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"no capture"},
       "没有指定素材",
       "请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。",
       {kLookAgain}},
      {{"不支持的文件路径：{file}", "不支持所选文件或文件夹，请选择当前入口支持的文件类型。",
        "仅支持 MP4/MOV 视频文件或图片文件夹", "仅支持 MP4/MOV 或图片目录"},
       "这里不能使用这个文件",
       "请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。",
       {kLookAgain}},
      {{"图片不完整，可能没有复制完。请重新复制或移除后重试：{file}"},
       "这张图片不完整，可能没有复制完",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"无法读取图片头 {file}：{}"}, "无法读取这张图片", "", {kShowFolder, kLookAgain}},
      {{"图片解码失败 {file}：{}", "无法读取图片 {file}：{}"},
       "这张图片已损坏",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"素材清单有误（{}）：{file}"}, "无法读取这份素材清单", "请更正它，然后再试一次：{}", {}},
      {{"FFprobe 视频分析失败，退出码 {}，引擎 {}", "视频无效：无法读取视频时长",
        "视频无效：文件中没有视频轨道"},
       "无法读取这个视频",
       "它可能没有复制完，或者不是视频。请重新复制，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"旧任务的历史参数或初始化数据不完整，无法安全继续。原项目和已有结果保持不变。"},
       "旧任务的历史参数或初始化数据不完整，无法安全继续。原项目和已有结果保持不变。",
       "请从备份中恢复它，或重新生成模型。",
       {kNewCapture}},
      {{"found=changed_source_project"},
       "要添加素材的项目已发生变化",
       "请重新查看素材，然后再次添加。",
       {kLookAgain}},
      {{"found=no_source_project"},
       "要添加素材的项目已被删除或移动",
       "请从回收站恢复它，然后再试一次，或者用全部素材新建一个模型。",
       {kContinue, kNewCapture}},
      {{"INPUT_CHANGED", "素材文件已发生变化，请重新分析后再生成"},
       "素材文件已发生变化",
       "请重新查看素材，然后再次生成。",
       {kLookAgain, kContinue}},

      // The machine
      {{"TASK_BUSY", "已有任务正在运行"},
       "正在生成另一个模型",
       "完成后才能开始这一个。",
       {kShowRunning}},
      {{"GPU_SELECTION_UNAVAILABLE", "GPU_SELECTION_CHANGED"},
       "所选的显卡不可用",
       "请选择另一块显卡。",
       {kOtherCard}},
      {{"找不到本地处理引擎：{file}"},
       "缺少处理引擎",
       "请重新安装程序，或在设置中检查引擎。",
       {kSettings}},

      // The way to the model
      {{"found=killed_engine"},
       "系统终止了处理引擎，很可能是因为内存不足",
       "请关闭其他程序，然后再试一次。如果再次发生，请减少图片或降低质量。",
       {kContinue, kNewCapture, kShowLog}},
      {{"found=unusable_captures"}, "", "", {kNewCapture}},
      {{"found=unconnected_captures"},
       "新素材没有与原场景连接起来",
       "请多拍一些既有原场景、又有新内容的画面，然后再次添加。",
       {kNewCapture}},
      {{"mapper_source", "The images could not be connected into a reconstruction."},
       "能连接在一起的图片太少",
       "这些图片的共同内容太少，或者都是在同一个位置拍摄的。请在光线充足时绕着场景慢慢走，让每张图"
       "片都"
       "包含前一张的大部分内容。",
       {kNewCapture}},
      {{"mapper_storage", "The reconstruction files could not be read."},
       "无法读写相机位置的文件",
       "请确认项目所在的磁盘已连接并有可用空间，然后再试一次。",
       {kContinue, kShowFolder, kShowLog}},
      {{"colmap_crash",
        "The COLMAP process terminated abnormally. The underlying cause is not yet known."},
       "计算相机位置的程序意外终止",
       "请再试一次。如果再次发生，请减少图片或降低质量。",
       {kContinue, kShowLog, kSendReport}},
      {{"brush_out_of_memory", "GPU memory was exhausted during training."},
       "显卡内存不足",
       "请关闭使用显卡的其他程序，然后再试一次，或者降低质量。",
       {kContinue, kOtherCard, kShowLog}},
      {{"brush_resource_limit",
        "A required GPU resource exceeded the device or graphics backend limit; this does not "
        "necessarily mean GPU memory was exhausted."},
       "模型超出了显卡的限制",
       "请降低质量，或选择另一块显卡。",
       {kOtherCard, kShowLog}},
      {{"brush_device_lost", "The graphics device disconnected during training."},
       "显卡在训练时断开了连接",
       "请再试一次。如果再次发生，请更新显卡驱动或选择另一块显卡。",
       {kContinue, kOtherCard, kSendReport}},
      {{"brush_gpu", "The graphics device could not complete training."},
       "显卡无法完成训练",
       "请再试一次。如果再次发生，请更新显卡驱动或选择另一块显卡。",
       {kContinue, kOtherCard, kSendReport}},
      {{"brush_dataset",
        "The training images or reconstruction data could not be read completely."},
       "无法完整读取训练图片",
       "请确认项目所在的磁盘已连接，然后再试一次。",
       {kContinue, kShowLog}},
      {{"The trained model could not be saved: make sure that the project's disk is connected and "
        "has "
        "free space, then continue."},
       "无法保存训练好的模型",
       "请确认项目所在的磁盘已连接并有可用空间，然后再试一次。",
       {kContinue, kShowFolder}},
      {{"The generation step could not be completed. See the diagnostic details."},
       "这一步没有完成",
       "请再试一次。日志中有详细信息。",
       {kContinue, kShowLog, kSendReport}},
  };
  return all;
}

// Names of the kinds of I/O errors by the words that the system has for them.
const std::map<std::string, std::string_view, std::less<>>& io_kinds() {
  static const auto kinds = [] {
    std::map<std::string, std::string_view, std::less<>> found;
    for (int number = 1; number < 134; ++number) {
      const Error error = Error::io(number);
      found.emplace(error.detail(), name_of(*error.io_kind()));
    }
    return found;
  }();
  return kinds;
}

// "GPU_SELECTION_CHANGED: ..." tells callers first what they look for.
std::string_view code_before(std::string_view message) {
  const std::string_view code = message.substr(0, message.find(':'));
  const auto belongs = [](char c) { return (c >= 'A' && c <= 'Z') || c == '_'; };
  return code.contains('_') && std::ranges::all_of(code, belongs) ? code : "";
}

// A message without what only introduces it.
struct Headline {
  std::string_view text;
  std::string_view code;  // when the message names one
};

Headline headline(std::string_view message) {
  static const std::string introductions[] = {Error::message("").text(),
                                              Error::io(IoKind::kOther, "").text()};
  Headline found{message.substr(0, message.find('\n')), ""};
  for (bool more = true; more;) {
    more = false;
    for (const std::string& introduction : introductions)
      if (found.text.starts_with(introduction)) {
        found.text.remove_prefix(introduction.size());
        more = true;
      }
    // The same words stand before what is wrong with a folder of pictures.
    constexpr std::string_view kInvalidVideo = "视频无效：";
    if (found.text.starts_with(kInvalidVideo) &&
        found.text.substr(kInvalidVideo.size()).starts_with("图片"))
      found.text.remove_prefix(kInvalidVideo.size());
    if (const std::string_view code = code_before(found.text); !code.empty()) {
      found.code = code;
      found.text = trim(found.text.substr(std::min(code.size() + 1, found.text.size())));
      more = !found.text.empty();
    }
  }
  return found;
}

// All that is known of a failure, however it came here.
struct Facts {
  std::string message;               // with its facts below
  std::vector<std::string> reasons;  // code, class, kind
  std::string file, advice;
};

struct Match {
  const Explanation* explanation = nullptr;
  Template::Values values;  // what the message told
};

const Explanation* explanation_of(std::string_view reason) {
  const auto found = std::ranges::find_if(explanations(), [&](const Explanation& explanation) {
    return std::ranges::find(explanation.reasons, reason) != explanation.reasons.end();
  });
  return found == explanations().end() ? nullptr : &*found;
}

Match find_explanation(const Facts& facts, const Headline& told) {
  std::set<std::string_view> reasons(facts.reasons.begin(), facts.reasons.end());
  reasons.insert(told.code);
  for (const std::string_view line : lines(facts.message)) {
    reasons.insert(line);
    std::string_view words = line == lines(facts.message).front() ? told.text : line;
    // So engines say it: "/card/garden.mp4: Permission denied".
    if (!facts.file.empty()) words = text_after(words, facts.file + ": ").value_or(words);
    if (const auto kind = io_kinds().find(words); kind != io_kinds().end())
      reasons.insert(kind->second);
  }
  for (const Explanation& explanation : explanations())
    for (const std::string_view reason : explanation.reasons) {
      if (reasons.contains(reason)) return {&explanation, {}};
      auto values = Template(reason).match(told.text);
      if (!values) continue;
      // What the system says of a file counts for more than what was to be done with it.
      for (const auto& [name, value] : *values)
        if (const auto kind = io_kinds().find(value); kind != io_kinds().end())
          if (const Explanation* better = explanation_of(kind->second))
            return {better, *std::move(values)};
      return {&explanation, *std::move(values)};
    }
  return {};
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

// Nearly all that the program reads in this way is its own, whatever the message says of engines.
bool is_about_document(std::string_view code, std::string_view told_code,
                       std::string_view message) {
  static const std::string introduction = Error::unparsable("").text();
  const bool unreadable =
      code == "INVALID_DATA" || told_code == "INVALID_DATA" || message.starts_with(introduction);
  return unreadable && !message.contains("ffprobe_output=");
}

// The program's own, beside all projects.
bool holds_records(const Path& document) {
  const std::string name = document.filename().native();
  return name == "settings.json" || name == "project-index.json" || name == "tasks.json";
}

std::string find_file(const Facts& facts, const Match& match) {
  // It would be this model's, not that of the one that is being made.
  if (match.explanation && match.explanation->actions == std::vector{kShowRunning}) return "";
  if (const auto named = match.values.find("file"); named != match.values.end())
    return named->second;
  std::string_view file = facts.file;
  for (const std::string_view line : lines(facts.message))
    for (const std::string_view key : {"path=", "output="})
      if (file.empty() && line.starts_with(key)) file = line.substr(key.size());
  if (holds_records(file)) return std::string(file);  // to be moved away
  Path known;
  for (const Path& part : Path(file)) {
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

namespace {

Failure explain_facts(std::string code, Facts facts, Language language) {
  const Headline told = headline(facts.message);
  if (is_about_document(code, told.code, facts.message))
    facts.reasons.emplace_back(holds_records(facts.file) ? "damaged records" : "damaged document");
  const Match found = find_explanation(facts, told);
  const std::string file = find_file(facts, found);

  Failure explained{.code = std::move(code), .details = facts.message};
  if (!file.empty()) explained.file = file;
  std::string_view sentence = found.explanation ? found.explanation->sentence : "";
  if (sentence.empty()) sentence = told.text.empty() ? told.code : told.text;
  explained.sentence = ended(translated(sentence, language), file, language);
  if (found.explanation) {
    explained.next_step =
        Template(translated(found.explanation->next_step, language)).filled(found.values);
    explained.actions = found.explanation->actions;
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

}  // namespace

Failure explain(const StoredFailure& failure, Language language) {
  return explain_facts(
      failure.code,
      {.message = failure.message, .reasons = {failure.code, failure.classification.value_or("")}},
      language);
}

Failure explain(const Error& error, Language language) {
  const std::string code = ServiceError(error).code;
  Facts facts{.message = error.root().text(),
              .reasons = {code},
              .file = shown(error.file()),
              .advice = error.advice()};
  if (!error.context().empty()) facts.message += '\n' + error.context();
  if (const auto kind = error.io_kind()) facts.reasons.emplace_back(name_of(*kind));
  if (const EngineFailure* failure = error.engine_failure(); failure && failure->failure_class)
    facts.reasons.emplace_back(name_of(*failure->failure_class));
  if (error.kind() == Error::Kind::kUnsupportedInput && error.file().empty())
    facts.reasons.emplace_back("no capture");
  return explain_facts(code, std::move(facts), language);
}

Failure explain(const ServiceError& error, Language language) {
  if (!error.cause) return explain({.code = error.code, .message = error.message}, language);
  Failure explained = explain(*error.cause, language);
  explained.code = error.code;
  explained.details = error.message;
  return explained;
}

}  // namespace torvane::wording
