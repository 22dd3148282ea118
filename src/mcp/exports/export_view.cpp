#include "mcp/exports/export_view.h"

#include "activity/redaction.h"
#include "mcp/words.h"
#include "wording/dictionary.h"

namespace torvane::mcp {
namespace {

using json::Object;
using json::Value;

// The words that the window asks with, in both languages.
Result<Value> describe_question(const ExportJob& job) {
  const auto words = [](const char* key) { return wording::localized_text(key, 0); };
  wording::LocalizedText description;
  for (const char* key : {"export.spzAdjustReason", "export.spzAdjustAction",
                          "export.spzAdjustImpact", "export.spzAdjustAdvice"}) {
    const auto part = words(key);
    const char* gap = description.english.empty() ? "" : "\n\n";
    description.chinese += gap + part.chinese;
    description.english += gap + part.english;
  }
  Value question = Object();
  question.set("confirmation_id", TRY(json::to_value(job.confirmation_id)));
  question.set("adjustment", TRY(json::to_value(job.adjustment)));
  question.set("title", TRY(json::to_value(words("export.spzAdjustTitle"))));
  question.set("description", TRY(json::to_value(description)));
  question.set("confirm_label", TRY(json::to_value(words("export.spzAdjustConfirm"))));
  question.set("cancel_label", TRY(json::to_value(words("common.cancel"))));
  return question;
}

// Earlier versions have kept the user's paths in it.
Value describe_error(Value error) {
  if (const Value* message = error.find("message"); message && message->string())
    error.set("message", activity::redact_log_text(in_english(*message->string()), {}));
  return error;
}

}  // namespace

ServiceResult<Value> describe_export(const ExportJob& job) {
  Value view = Object();
  view.set("export_id", job.export_id.text());
  view.set("project_id", job.project_id.text());
  view.set("format", name_of(job.format));
  view.set("phase", name_of(job.phase));
  view.set("progress", job.progress ? Value(*job.progress) : Value());
  view.set("edit_revision", job.edit_revision);
  const bool asks = job.phase == ExportPhase::kAwaitingConfirmation;
  view.set("confirmation", asks ? TRY(describe_question(job)) : Value());
  view.set("result", job.result.value_or(Value()));
  view.set("error", job.error ? describe_error(*job.error) : Value());
  return view;
}

}  // namespace torvane::mcp
