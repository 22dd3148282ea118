#include "wording/failure.h"

#include <algorithm>
#include <cctype>

#include "base/engine_failure.h"
#include "base/text.h"
#include "json/record.h"
#include "wording/template.h"

namespace torvane::wording {

JSON_RECORD(Failure, required("code", &Failure::code), required("sentence", &Failure::sentence),
            required("nextStep", &Failure::next_step), required("actions", &Failure::actions),
            nullable("file", &Failure::file), required("details", &Failure::details));

namespace {

using enum FailureAction;

// What a failure is recognised by: its message, where "{file}" stands for the user's file, else the
// name of its IoKind, else its class or code. The first line that fits counts.
struct Explanation {
  std::vector<std::string_view> reasons;
  std::string_view sentence;
  std::string_view next_step;
  std::vector<FailureAction> actions;
};

const std::vector<Explanation>& explanations() {
  static const std::vector<Explanation> all = {
      {{"cancelled", "任务已取消"}, "任务已取消", "", {kContinue}},

      // Files and disks
      {{"NotFound", "输入不存在或不可访问", "本地输入不存在或不可访问",
        "拖入的素材不存在或无法访问：{}"},
       "找不到这个文件或文件夹",
       "它可能被移动、改名或删除，或者它所在的磁盘没有连接。请把它放回原处，然后再试一次。",
       {kLookAgain, kContinue}},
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
      {{"不支持的文件路径：{file}", "不支持所选文件或文件夹，请选择当前入口支持的文件类型。",
        "仅支持 MP4/MOV 视频文件或图片文件夹", "仅支持 MP4/MOV 或图片目录"},
       "这里不能使用这个文件",
       "请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。",
       {kLookAgain}},
      {{"图片不完整，可能没有复制完。请重新复制或移除后重试：{file}"},
       "这张图片不完整，可能没有复制完",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"无法读取图片头 {file}：{}", "图片解码失败 {file}：{}", "无法读取图片 {file}：{}"},
       "这张图片已损坏",
       "请重新复制或移除它，然后再试一次。",
       {kShowFolder, kLookAgain}},
      {{"INPUT_CHANGED", "素材文件已发生变化，请重新分析后再生成"},
       "素材文件已发生变化",
       "请重新查看素材，然后再次生成。",
       {kLookAgain}},

      // The machine
      {{"TASK_BUSY", "已有任务正在运行"},
       "正在生成另一个模型",
       "请等它完成，然后再开始。",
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
      {{"mapper_source"},
       "能连接在一起的图片太少",
       "这些图片的共同内容太少，或者都是在同一个位置拍摄的。请在光线充足时绕着场景慢慢走，让每张图"
       "片都"
       "包含前一张的大部分内容。",
       {kNewCapture}},
      {{"mapper_storage"},
       "无法读写相机位置的文件",
       "请确认项目所在的磁盘已连接并有可用空间，然后再试一次。",
       {kContinue, kShowFolder, kShowLog}},
      {{"colmap_crash"},
       "计算相机位置的程序意外终止",
       "请再试一次。如果再次发生，请减少图片或降低质量。",
       {kContinue, kShowLog, kSendReport}},
      {{"brush_out_of_memory"},
       "显卡内存不足",
       "请关闭使用显卡的其他程序，然后再试一次，或者降低质量。",
       {kContinue, kOtherCard, kShowLog}},
      {{"brush_resource_limit"},
       "模型超出了显卡的限制",
       "请降低质量，或选择另一块显卡。",
       {kOtherCard, kShowLog}},
      {{"brush_device_lost"},
       "显卡在训练时断开了连接",
       "请再试一次。如果再次发生，请更新显卡驱动或选择另一块显卡。",
       {kContinue, kOtherCard, kSendReport}},
      {{"brush_gpu"},
       "显卡无法完成训练",
       "请再试一次。如果再次发生，请更新显卡驱动或选择另一块显卡。",
       {kContinue, kOtherCard, kSendReport}},
      {{"brush_dataset"},
       "无法完整读取训练图片",
       "请确认项目所在的磁盘已连接，然后再试一次。",
       {kContinue, kShowLog}},
      {{"The generation step could not be completed. See the diagnostic details."},
       "这一步没有完成",
       "请再试一次。日志中有详细信息。",
       {kContinue, kShowLog, kSendReport}},
  };
  return all;
}

// The words of the system for an I/O error, as messages keep them.
std::string_view io_kind_name(std::string_view words) {
  static const auto kinds = [] {
    std::map<std::string, std::string_view, std::less<>> found;
    for (int number = 1; number < 134; ++number) {
      const Error error = Error::io(number);
      found.emplace(error.detail(), name_of(*error.io_kind()));
    }
    return found;
  }();
  const auto kind = kinds.find(words);
  return kind == kinds.end() ? "" : kind->second;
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
    if (const std::string_view code = code_before(found.text); !code.empty()) {
      found.code = code;
      found.text = trim(found.text.substr(std::min(code.size() + 1, found.text.size())));
      more = !found.text.empty();
    }
  }
  return found;
}

// The file that a line below the message names: "path=...".
std::string file_below(std::string_view message) {
  for (const std::string_view line : lines(message))
    for (const std::string_view key : {"path=", "output="})
      if (line.starts_with(key)) return std::string(line.substr(key.size()));
  return "";
}

struct Match {
  const Explanation* explanation = nullptr;
  std::string file;  // when the message itself names it
};

Match find_explanation(const StoredFailure& failure, const Headline& told) {
  const std::string_view io_kind = io_kind_name(told.text);
  const auto fits = [&](std::string_view reason) -> std::optional<Template::Values> {
    if (reason == io_kind || reason == failure.classification || reason == told.code ||
        reason == failure.code)
      return Template::Values();
    return Template(reason).match(told.text);
  };
  for (const Explanation& explanation : explanations())
    for (const std::string_view reason : explanation.reasons)
      if (auto values = fits(reason)) return {&explanation, (*values)["file"]};
  return {};
}

// A sentence's end, or before the file that it is about.
std::string ended(std::string sentence, std::string_view file, Language language) {
  const bool chinese = language == Language::kChinese;
  for (std::string_view end : {"。", ".", "！", "!"})
    if (sentence.ends_with(end)) sentence.resize(sentence.size() - end.size());
  if (file.empty() || sentence.contains(file)) return sentence + (chinese ? "。" : ".");
  return fmt::format("{}{}{}", sentence, chinese ? "：" : ": ", file);
}

}  // namespace

std::string Failure::text() const {
  return next_step.empty() ? sentence : fmt::format("{}\n{}", sentence, next_step);
}

Failure explain(const StoredFailure& failure, Language language) {
  const Headline told = headline(failure.message);
  const Match found = find_explanation(failure, told);

  Failure explained{.code = failure.code, .details = failure.message};
  std::string file = found.file.empty() ? shown(failure.file) : found.file;
  if (file.empty()) file = file_below(failure.message);
  if (!file.empty()) explained.file = file;

  const std::string_view sentence = found.explanation   ? found.explanation->sentence
                                    : told.text.empty() ? told.code
                                                        : told.text;
  explained.sentence = ended(translated(sentence, language), file, language);
  if (found.explanation) {
    explained.next_step = translated(found.explanation->next_step, language);
    explained.actions = found.explanation->actions;
  }
  if (!failure.advice.empty()) explained.next_step = translated(failure.advice, language);
  return explained;
}

Failure explain(const Error& error, Language language) {
  StoredFailure stored{.code = ServiceError(error).code,
                       .message = error.text(),
                       .file = error.file(),
                       .advice = error.advice()};
  if (const EngineFailure* failure = error.engine_failure(); failure && failure->failure_class)
    stored.classification = name_of(*failure->failure_class);
  return explain(stored, language);
}

Failure explain(const ServiceError& error, Language language) {
  return explain({.code = error.code, .message = error.message, .file = error.file}, language);
}

}  // namespace torvane::wording
