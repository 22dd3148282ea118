#include "tasks/records/task_record.h"

#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(TaskError, required("code", &TaskError::code), required("message", &TaskError::message),
            nullable("failed_stage", &TaskError::failed_stage),
            nullable("engine", &TaskError::engine), nullable("exit_code", &TaskError::exit_code),
            nullable("classification", &TaskError::classification),
            required("classification_is_heuristic", &TaskError::classification_is_heuristic),
            optional("classification_version", &TaskError::classification_version),
            optional("termination", &TaskError::termination),
            nullable("failure_id", &TaskError::failure_id),
            required("log_sources", &TaskError::log_sources), optional("facts", &TaskError::facts));

JSON_RECORD(TaskRun, required("run_id", &TaskRun::run_id), required("kind", &TaskRun::kind),
            optional("continued_from_status", &TaskRun::continued_from_status),
            required("started_at", &TaskRun::started_at), nullable("ended_at", &TaskRun::ended_at),
            required("logs", &TaskRun::logs), nullable("error", &TaskRun::error),
            nullable("last_engine", &TaskRun::last_engine),
            nullable("last_exit_code", &TaskRun::last_exit_code),
            sparse("brush_executions", &TaskRun::brush_executions),
            optional("current_brush_execution", &TaskRun::current_brush_execution),
            optional("resolved_hardware", &TaskRun::resolved_hardware));

JSON_RECORD(
    TaskRecord,
    optional("ordinary_image_preparation_version", &TaskRecord::ordinary_image_preparation_version),
    optional("camera_grouping_policy_version", &TaskRecord::camera_grouping_policy_version),
    optional("ba_policy_version", &TaskRecord::ba_policy_version),
    optional("brush_execution_options", &TaskRecord::brush_execution_options),
    optional("creation_intent", &TaskRecord::creation_intent),
    required("schema_version", &TaskRecord::schema_version),
    required("task_id", &TaskRecord::task_id), nullable("run_id", &TaskRecord::run_id),
    nullable("project_id", &TaskRecord::project_id),
    nullable("project_path", &TaskRecord::project_path),
    required("input_path", &TaskRecord::input_path),
    defaulted("input_type", &TaskRecord::input_type),
    defaulted("project_deleted", &TaskRecord::project_deleted),
    required("quality", &TaskRecord::quality), nullable("source", &TaskRecord::source),
    defaulted("configuration_inferred", &TaskRecord::configuration_inferred),
    required("task_kind", &TaskRecord::task_kind),
    nullable("source_project_id", &TaskRecord::base_project_id),
    required("planner_enabled", &TaskRecord::planner_enabled),
    nullable("generation_policy", &TaskRecord::generation_policy),
    defaulted("automatically_retried", &TaskRecord::automatically_retried),
    optional("gpu_selection", &TaskRecord::gpu_selection),
    optional("resolved_hardware", &TaskRecord::resolved_hardware),
    required("projects_root", &TaskRecord::projects_root),
    required("configuration", &TaskRecord::configuration).object(),
    nullable("actual_configuration", &TaskRecord::actual_configuration),
    required("status", &TaskRecord::status), nullable("stage", &TaskRecord::stage),
    nullable("substage", &TaskRecord::substage), nullable("operation", &TaskRecord::operation),
    required("revision", &TaskRecord::revision), required("sequence", &TaskRecord::sequence),
    required("created_at", &TaskRecord::created_at),
    required("updated_at", &TaskRecord::updated_at),
    required("elapsed_ms", &TaskRecord::elapsed_ms),
    defaulted("elapsed_offset_ms", &TaskRecord::elapsed_offset_ms),
    nullable("runtime", &TaskRecord::runtime), nullable("progress", &TaskRecord::progress),
    nullable("estimated_progress", &TaskRecord::estimated_progress),
    nullable("current", &TaskRecord::current), nullable("total", &TaskRecord::total),
    nullable("unit", &TaskRecord::unit), nullable("eta_seconds", &TaskRecord::eta_seconds),
    nullable("error", &TaskRecord::error), nullable("result", &TaskRecord::result),
    required("runs", &TaskRecord::runs),
    nullable("client_request_id", &TaskRecord::client_request_id),
    nullable("request_parameters", &TaskRecord::request_parameters).by_position(),
    defaulted("recent_events", &TaskRecord::recent_events));

JSON_RECORD(TaskListFile, defaulted("tasks", &TaskListFile::tasks));

}  // namespace torvane::tasks
