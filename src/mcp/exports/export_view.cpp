#include "mcp/exports/export_view.h"

#include "base/text.h"
#include "mcp/words.h"
#include "platform/files.h"
#include "project/catalog.h"

namespace torvane::mcp {
namespace {

using json::Object;
using json::Value;
using enum ExportPhase;

// The words that the window asks with.
Result<Value> describe_question(const ExportJob& job) {
  const auto words = [](const char* key) { return wording::localized_text(key, 0).english; };
  const std::array description = {words("export.spzAdjustReason"), words("export.spzAdjustAction"),
                                  words("export.spzAdjustImpact"), words("export.spzAdjustAdvice")};
  Value question = Object();
  question.set("confirmation_id", TRY(json::to_value(job.confirmation_id)));
  question.set("adjustment", TRY(json::to_value(job.adjustment)));
  question.set("title", words("export.spzAdjustTitle"));
  question.set("description", join(description, "\n\n"));
  question.set("confirm_label", words("export.spzAdjustConfirm"));
  question.set("cancel_label", words("common.cancel"));
  return question;
}

Value describe_error(const AgentContext& context, const ExportJob& job) {
  const auto text = [&](const char* member) {
    const Value* found = job.error->find(member);
    return found && found->string() ? *found->string() : std::string();
  };
  const auto project = project::find_index_entry(job.project_id);
  return describe_failure(context, wording::StoredFailure{text("code"), text("message")},
                          project ? std::optional(project->path) : std::nullopt);
}

// What the agent might take for something else.
std::vector<std::string> notes_on(const ExportJob& job, bool is_repeated) {
  std::vector<std::string> notes;
  if (is_repeated) {
    notes.emplace_back(
        "这个 client_request_id "
        "已经用过，所以这是当时的导出，没有生成新文件。要导出模型现在的样子，"
        "请使用新的 client_request_id。");
  } else if (job.is_over() && job.phase != kCompleted) {
    notes.emplace_back("要再导出一次，请使用新的 client_request_id。");
  }
  const Value* file = job.result ? job.result->find("path") : nullptr;
  if (file && file->string() && !platform::is_file(*file->string()))
    notes.emplace_back("这个文件已不在原处：它已被移动，或者已和模型一起删除。");
  return notes;
}

}  // namespace

ServiceResult<Value> describe_export(const AgentContext& context, const ExportJob& job,
                                     bool is_repeated) {
  Value view = Object();
  view.set("export_id", job.export_id.text());
  view.set("project_id", job.project_id.text());
  view.set("format", name_of(job.format));
  view.set("phase", name_of(job.phase));
  view.set("progress", job.progress ? Value(*job.progress) : Value());
  view.set("edit_revision", job.edit_revision);
  const bool asks = job.phase == kAwaitingConfirmation;
  view.set("confirmation", asks ? TRY(describe_question(job)) : Value());
  view.set("result", job.result.value_or(Value()));
  view.set("error", job.error ? describe_error(context, job) : Value());
  if (const auto notes = notes_on(job, is_repeated); !notes.empty())
    view.set("note", in_english(join(notes, "\n")));
  return view;
}

}  // namespace torvane::mcp
