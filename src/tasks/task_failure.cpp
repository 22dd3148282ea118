#include "tasks/task_failure.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/engine_failure_signals.h"
#include "engines/engine_words.h"
#include "engines/pipeline_error.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/recovery/preparation_log.h"
#include "platform/files.h"
#include "platform/random.h"
#include "tasks/requests/generation_choices.h"
#include "wording/failure_facts.h"

namespace torvane::tasks {
namespace {

constexpr uint32_t kClassificationVersion = 1;

// Whoever shows a message says that it is one.
std::string without_introduction(std::string text) {
  const std::string introduction = Error::message("").text();
  if (text.starts_with(introduction)) text.erase(0, introduction.size());
  return text;
}

// Engines that lack space say so in many ways, or not at all.
bool lacks_space(const Error& error, const TaskRecord& task) {
  const EngineFailure* failure = error.engine_failure();
  if (failure && engines::is_disk_full_text(failure->detail)) return true;
  // COLMAP may end well, without the pictures for which there was no room.
  constexpr uint64_t kLittle = 10'000'000;
  std::error_code unknown;
  const bool lies_in_captures = is_named(error, FailureName::kUnusableCaptures) ||
                                is_named(error, FailureName::kUnconnectedCaptures);
  return task.project_path && !lies_in_captures &&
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

// What the message leaves out and a person needs, each on a line of its own below it.
std::string facts(const Error& error, const TaskRecord& task) {
  if (has_lost_project(task))
    return fmt::format("\npath={}\n{}{}", shown(*task.project_path), kNameKey,
                       name_of(IoKind::kNotFound));
  std::string told;
  const auto add = [&](std::string_view name) { told += fmt::format("\n{}{}", kNameKey, name); };
  const bool is_full = lacks_space(error, task);
  if (!error.file().empty())
    told += "\npath=" + shown(users_file(error.file(), task));
  else if (task.project_path && (is_full || error.io_kind() == IoKind::kStorageFull))
    told += "\npath=" + shown(*task.project_path);  // which tells the disk
  for (const std::string_view name : names_of(error)) add(name);
  const EngineFailure* failure = error.engine_failure();
  if (failure && engines::was_killed(failure->termination))
    add(name_of(FailureName::kKilledEngine));
  if (is_full) add(name_of(IoKind::kStorageFull));
  if (failure && engines::is_database_locked_text(failure->detail))
    add(name_of(FailureName::kDatabaseInUse));
  for (const std::string_view line : lines(error.advice()))
    told += fmt::format("\n{}{}", wording::kAdviceKey, line);
  return told;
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
  TaskError described{.code = safe.code,
                      .message = without_introduction(safe.message) + told_preparation(error)};
  if (error.is_cancelled()) return described;
  described.message += facts(error, task);
  // The user can choose another graphics card.
  if (std::string code = ServiceError(error).code; code.starts_with("GPU_SELECTION_"))
    described.code = std::move(code);

  described.failed_stage = task.stage;
  described.failure_id = platform::random_uuid();
  const auto found =
      engines::classify_pipeline_error(task.stage.value_or(PipelineStage::kCreated), error);
  described.engine = found.engine;
  if (found.failure_class) {
    described.classification = name_of(*found.failure_class);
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
