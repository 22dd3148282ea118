// A task: one generation that the user or an agent asked for, with all attempts at it. tasks.json
// holds all tasks and is written as sorted text.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "activity/event.h"
#include "activity/registered_log.h"
#include "base/engine_failure.h"
#include "base/enumerations.h"
#include "base/error.h"
#include "engines/brush/execution.h"
#include "presets/generation_policy.h"
#include "process/hardware.h"
#include "project/creation_intent.h"

namespace torvane::tasks {

struct TaskError {
  std::string code;
  std::string message;
  std::optional<PipelineStage> failed_stage;
  std::optional<PipelineEngine> engine;
  std::optional<int32_t> exit_code;
  std::optional<std::string> classification;  // the failure's class
  bool classification_is_heuristic = false;   // guessed from the engine's words
  std::optional<uint32_t> classification_version;
  std::optional<ProcessTermination> termination;
  std::optional<Uuid> failure_id;
  std::vector<std::string> log_sources;  // keys among the run's logs
  std::optional<FailureFacts> facts;

  bool operator==(const TaskError&) const = default;
  static const json::Type& json();
};

// One attempt.
struct TaskRun {
  Uuid run_id;
  std::string kind;
  std::optional<TaskStatus> continued_from_status;
  Time started_at;
  std::optional<Time> ended_at;
  std::map<std::string, activity::RegisteredLog> logs;  // by the log's source
  std::optional<TaskError> error;
  std::optional<PipelineEngine> last_engine;
  std::optional<int32_t> last_exit_code;
  std::vector<engines::BrushExecutionSnapshot> brush_executions;
  std::optional<uint64_t> current_brush_execution;  // its position in the list
  std::optional<process::ResolvedHardwarePlan> resolved_hardware;

  bool operator==(const TaskRun&) const = default;
  static const json::Type& json();
};

struct TaskRecord {
  // The rules that the task's pictures are prepared under. Absent: before there were versions.
  std::optional<uint32_t> ordinary_image_preparation_version;
  std::optional<uint32_t> camera_grouping_policy_version;
  std::optional<uint32_t> ba_policy_version;
  std::optional<engines::BrushExecutionOptions> brush_execution_options;
  std::optional<project::ProjectCreationIntent> creation_intent;
  uint32_t schema_version = 1;
  Uuid task_id;
  std::optional<Uuid> run_id;  // the latest of the runs
  std::optional<Uuid> project_id;
  std::optional<Path> project_path;
  Path input_path;
  ProjectInputType input_type = ProjectInputType::kVideo;
  bool project_deleted = false;
  Quality quality = Quality::kFast;
  std::optional<std::string> source;  // who asked for it
  bool configuration_inferred = false;
  std::string task_kind = "generation";  // or "reshoot"
  std::optional<Uuid> base_project_id;
  bool planner_enabled = false;
  std::optional<presets::GenerationPolicy> generation_policy;
  bool automatically_retried = false;
  std::optional<process::GpuSelection> gpu_selection;
  std::optional<process::ResolvedHardwarePlan> resolved_hardware;
  Path projects_root;
  // As it was in force, kept as it stands: a task stays readable when settings change their form.
  json::Value configuration;
  std::optional<json::Value> actual_configuration;
  TaskStatus status = TaskStatus::kCreated;
  std::optional<PipelineStage> stage;
  std::optional<std::string> substage;
  std::optional<activity::PipelineOperation> operation;
  uint64_t revision = 1;  // counts the changes
  uint64_t sequence = 0;  // of the latest event
  Time created_at;
  Time updated_at;
  uint64_t elapsed_ms = 0;
  uint64_t elapsed_offset_ms = 0;  // what earlier runs took
  std::optional<activity::RuntimeSnapshot> runtime;
  std::optional<float> progress;  // percent
  std::optional<float> estimated_progress;
  std::optional<uint64_t> current;
  std::optional<uint64_t> total;
  std::optional<std::string> unit;
  std::optional<double> eta_seconds;
  std::optional<TaskError> error;
  std::optional<json::Value> result;  // a pipeline::PipelineResult
  std::vector<TaskRun> runs;          // oldest first
  std::optional<std::string> client_request_id;
  // All that was asked for, word by word: a repeated request is compared with it. `choices_of()`
  // says what it means.
  std::optional<json::Value> request_parameters;
  std::vector<activity::PipelineEvent> recent_events;

  static const json::Type& json();
};

struct TaskListFile {
  std::map<Uuid, TaskRecord> tasks;

  static const json::Type& json();
};

}  // namespace torvane::tasks
