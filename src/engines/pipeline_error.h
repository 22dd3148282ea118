// What a person, a task record and an agent are told of a failed run.
#pragma once

#include <optional>
#include <string>

#include "base/engine_failure.h"
#include "base/result.h"
#include "base/service_error.h"
#include "json/record.h"

namespace torvane::engines {

struct PipelineFailureClass {
  std::optional<FailureClass> failure_class;
  PipelineEngine engine = PipelineEngine::kSystem;
  bool heuristic = false;  // guessed from the words of the error
};
PipelineFailureClass classify_pipeline_error(PipelineStage stage, const Error& error);

// "cancelled", the name of a failure class, or "pipeline_failed".
std::string_view pipeline_error_code(const Error& error);
// One sentence for the user; the log and the diagnostic details hold the rest.
std::string_view describe_failure_for_user(std::string_view code);

// The record of a failure that may leave the program: it holds no paths but the project's own.
struct SafePipelineError {
  std::string code;  // as above, "TASK_BUSY" or "STALE_RUN_ID"
  std::string message;
  std::optional<PipelineStage> failed_stage;
  std::optional<PipelineEngine> engine;
  std::optional<std::string> failure_kind;  // the name of a failure class
  std::optional<uint32_t> classification_version;
  bool classification_is_heuristic = false;
  std::optional<ProcessTermination> termination;
  std::optional<std::string> project_id;
  std::optional<Path> project_path;
  std::optional<Path> logs_directory;
  std::optional<Uuid> failure_id;
  static const json::Type& json();
};
SafePipelineError to_safe_pipeline_error(const Error& error);
SafePipelineError to_safe_pipeline_error(const ServiceError& error);

}  // namespace torvane::engines
