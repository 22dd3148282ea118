#include "tasks/task_failure.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/pipeline_error.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/recovery/preparation_log.h"
#include "platform/files.h"
#include "platform/random.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::tasks {
namespace {

constexpr uint32_t kClassificationVersion = 1;

// Engines that lack space may also end well, or guess at something else.
bool lacks_space(const Error& error, const TaskRecord& task) {
  constexpr uint64_t kLittle = 100'000'000;
  const EngineFailure* failure = error.engine_failure();
  const bool is_certain = is_named(error, FailureName::kUnusableCaptures) ||
                          is_named(error, FailureName::kUnconnectedCaptures) ||
                          (failure && failure->failure_class && !failure->heuristic);
  std::error_code unknown;
  return task.project_path && !is_certain &&
         std::filesystem::space(*task.project_path, unknown).available < kLittle;
}

// Working pictures are second names of the user's photos. Of all else in a project they know only
// its folder.
Path users_file(const Path& file, const TaskRecord& task) {
  if (!task.project_path || !is_inside(file, *task.project_path)) return file;
  const auto working = platform::link_status(file);
  const auto choices = choices_of(task);
  if (!working || !choices) return *task.project_path;
  const auto* captures = std::get_if<pipeline::CaptureInputs>(&choices->inputs->value);
  if (!captures) return *task.project_path;
  for (const pipeline::CaptureInput& capture : captures->items)
    for (const Path& own :
         pipeline::list_capture_files(capture.source).value_or(std::vector<Path>()))
      if (const auto status = platform::link_status(own); status && status->same_file(*working))
        return own;
  return *task.project_path;
}

// Its drive was taken away, or somebody has moved it. Every engine says that in other words.
bool has_lost_project(const TaskRecord& task) {
  return task.project_path &&
         task.stage.value_or(PipelineStage::kCreated) > PipelineStage::kCreated &&
         !platform::path_exists(*task.project_path);
}

// The task knows more of a failure than the step that has failed.
FailureFacts facts_in_task(const Error& error, const std::string& message, const TaskRecord& task) {
  if (has_lost_project(task))
    return {.names = {std::string(name_of(IoKind::kNotFound))}, .file = shown(*task.project_path)};
  FailureFacts facts = error.facts();
  if (message.starts_with(facts.words)) facts.words.clear();
  const std::string full(name_of(IoKind::kStorageFull));
  if (lacks_space(error, task)) facts.names.push_back(full);
  if (!error.file().empty())
    facts.file = shown(users_file(error.file(), task));
  else if (task.project_path && std::ranges::count(facts.names, full) > 0)
    facts.file = shown(*task.project_path);  // which tells the disk
  return facts;
}

// Which step before the first stage has failed, as its context tells it: "name=value; name=value".
std::string_view failed_preparation(const Error& error) {
  for (std::string_view line : lines(error.context()))
    if (line.contains(pipeline::kPreparationKey)) return line;
  return "";
}

// For people, on a line of its own below the message.
std::string told_preparation(const Error& error) {
  const std::string_view line = failed_preparation(error);
  if (line.empty()) return "";
  std::string told = fmt::format("\n{}", line);
  if (const auto substep = error.context_value("io_substep"))
    told += fmt::format("; io_substep={}", *substep);
  if (const auto kind = error.io_kind()) told += fmt::format("; error_kind={}", name_of(*kind));
  if (const auto number = error.os_error()) told += fmt::format("; os_error={}", *number);
  return told;
}

// For programs.
json::Value described_preparation(const Error& error) {
  std::string_view line = failed_preparation(error);
  if (line.empty()) return nullptr;
  line.remove_prefix(line.find(pipeline::kPreparationKey));
  const auto part = [&](std::string_view name) -> json::Value {
    for (std::string_view member : split(line, ';'))
      if (const auto value = trim(member); value.starts_with(name))
        return value.substr(name.size());
    return nullptr;
  };
  const auto text = [](const auto& value) {
    return value ? json::Value(std::string(*value)) : json::Value();
  };
  const auto kind = error.io_kind();
  const auto number = error.os_error();
  return json::Object{{"preparationId", text(error.context_value("preparation_id"))},
                      {"operation", part(pipeline::kPreparationKey)},
                      {"pathRole", part("path_role=")},
                      {"cache", part("cache=")},
                      {"ioSubstep", text(error.context_value("io_substep"))},
                      {"errorKind", kind ? json::Value(name_of(*kind)) : json::Value()},
                      {"osError", number ? json::Value(*number) : json::Value()}};
}

std::string_view code_of(const Error& error) {
  if (error.kind() == Error::Kind::kIo) return "IO_ERROR";
  if (is_named(error, FailureName::kOtherVersion)) return "INVALID_DATA";
  const bool own_document =
      error.context().empty() || lines(error.context()).front().contains(pipeline::kPreparationKey);
  return error.kind() == Error::Kind::kUnparsableOutput && own_document ? "INVALID_DATA"
                                                                        : "TASK_ERROR";
}

}  // namespace

TaskError describe_failure(const Error& error, const TaskRecord& task) {
  const engines::SafePipelineError safe = engines::to_safe_pipeline_error(error);
  // Whoever shows a message says that it is one.
  const bool is_plain =
      error.kind() == Error::Kind::kProcessFailed || error.kind() == Error::Kind::kDamaged;
  TaskError described{
      .code = safe.code,
      .message = (is_plain ? error.detail() : safe.message) + told_preparation(error)};
  if (error.is_cancelled()) return described;
  described.facts = facts_in_task(error, described.message, task);
  // The user can choose another graphics card.
  if (error.code().starts_with("GPU_SELECTION_")) described.code = error.code();

  described.failed_stage = task.stage;
  described.failure_id = platform::random_uuid();
  const auto found =
      engines::classify_pipeline_error(task.stage.value_or(PipelineStage::kCreated), error);
  described.engine = found.engine;
  if (found.failure_class) {
    described.classification = name_of(*found.failure_class);
    if (!error.engine_failure()) described.facts->names.push_back(*described.classification);
    described.classification_is_heuristic = found.heuristic;
    described.classification_version = kClassificationVersion;
  }
  described.termination = safe.termination;
  if (safe.termination) described.exit_code = safe.termination->exit_code;
  if (!task.runs.empty())
    for (const auto& [source, log] : task.runs.back().logs) described.log_sources.push_back(source);
  return described;
}

ServiceError run_failure_error(const Error& error, const std::optional<Uuid>& task_id,
                               const std::optional<Uuid>& run_id) {
  engines::SafePipelineError safe = engines::to_safe_pipeline_error(error);
  if (!error.is_cancelled()) safe.failure_id = platform::random_uuid();
  safe.message += told_preparation(error);
  ServiceError failure = ServiceError::of(std::string(code_of(error)), safe.message);
  failure.cause = error;
  failure.task_id = task_id;
  failure.run_id = run_id;
  if (auto described = json::to_value(safe)) {
    const json::Object details{{"pipelineError", *std::move(described)},
                               {"preparation", described_preparation(error)}};
    if (auto text = json::compact_text(json::Value(details))) failure.details = *std::move(text);
  }
  return failure;
}

}  // namespace torvane::tasks
