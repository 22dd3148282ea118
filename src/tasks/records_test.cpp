#include "json/record_cases.h"
#include "tasks/records/task_order.h"
#include "tasks/records/task_record.h"
#include "tasks/requests/generation_requests.h"
#include "tasks/requests/log_request.h"

namespace torvane::tasks {
namespace {

using json::check_record;

constexpr std::string_view kSmallestTask = R"({
  "schema_version": 1, "task_id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",
  "input_path": "/a.mp4", "quality": "fast", "task_kind": "generation", "planner_enabled": true,
  "projects_root": "/p", "configuration": {"schemaVersion": 1}, "status": "created",
  "revision": 1, "sequence": 0, "created_at": "2024-05-01T10:00:00+08:00",
  "updated_at": "2024-05-01T02:00:00Z", "elapsed_ms": 0, "runs": []})";

constexpr std::string_view kSmallestTaskWritten = R"({
  "schema_version": 1, "task_id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",
  "run_id": null, "project_id": null, "project_path": null, "input_path": "/a.mp4",
  "input_type": "video", "project_deleted": false, "quality": "fast", "source": null,
  "configuration_inferred": false, "task_kind": "generation", "source_project_id": null,
  "planner_enabled": true, "generation_policy": null, "automatically_retried": false,
  "projects_root": "/p", "configuration": {"schemaVersion": 1}, "actual_configuration": null,
  "status": "created", "stage": null, "substage": null, "operation": null, "revision": 1,
  "sequence": 0, "created_at": "2024-05-01T02:00:00Z", "updated_at": "2024-05-01T02:00:00Z",
  "elapsed_ms": 0, "elapsed_offset_ms": 0, "runtime": null, "progress": null,
  "estimated_progress": null, "current": null, "total": null, "unit": null, "eta_seconds": null,
  "error": null, "result": null, "runs": [], "client_request_id": null,
  "request_parameters": null, "recent_events": []})";

// Every member that a task can have, in the written order.
constexpr std::string_view kFullTask = R"({
  "ordinary_image_preparation_version": 1, "camera_grouping_policy_version": 2,
  "ba_policy_version": 0, "brush_execution_options": {"version": 1, "alpha": "masked"},
  "creation_intent": {
    "ordinaryImagePreparationVersion": 1, "cameraGroupingPolicyVersion": 2, "baPolicyVersion": 0,
    "brushExecutionOptions": {"version": 1, "alpha": "masked"},
    "intentId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
    "projectId": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",
    "taskId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
    "creatingRunId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
    "projectPath": "/p/project-1", "requestIdentity": "{}"},
  "schema_version": 1, "task_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
  "run_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
  "project_id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f", "project_path": "/p/project-1",
  "input_path": "/家/a.mp4", "input_type": "images", "project_deleted": true, "quality": "high",
  "source": "mcp", "configuration_inferred": true, "task_kind": "reshoot",
  "source_project_id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f", "planner_enabled": true,
  "generation_policy": {"version": 7, "autoRetryEnabled": true, "frameSamplingRatio": null,
    "frameSamplingFps": 2.0},
  "automatically_retried": true,
  "gpu_selection": {"localDeviceId": "gpu-1", "deviceKind": "discreteGpu",
    "selectionConfidence": "ordered"},
  "resolved_hardware": {
    "selection": {"localDeviceId": "gpu-1", "deviceKind": "discreteGpu",
      "selectionConfidence": "pciIdentity"},
    "deviceName": "X", "deviceVendor": "NVIDIA", "brushDevice": "0", "brushTotalMemoryMb": 8192,
    "colmapBackend": "gpu", "colmapGpuIndex": 0, "baBackend": "ceres", "deviceSummary": "X",
    "selectionConfidence": "pciIdentity"},
  "projects_root": "/p", "configuration": {"z": 1, "a": {"c": 0.1, "b": [null]}},
  "actual_configuration": {"y": "2", "x": 18446744073709551615}, "status": "running",
  "stage": "trainingSplats", "substage": "train",
  "operation": {"sourceId": "s", "id": 1, "attempt": 0}, "revision": 7, "sequence": 5,
  "created_at": "2024-05-01T10:00:00Z", "updated_at": "2024-05-01T10:00:00.000000001Z",
  "elapsed_ms": 3, "elapsed_offset_ms": 4,
  "runtime": {"processId": 7, "phase": "training", "updatedAt": "2024-05-01T10:00:00Z",
    "lastOutputAgeMs": 0, "training": null, "device": null, "backend": null,
    "config": {"b": "1"}, "resources": null},
  "progress": 0.1, "estimated_progress": 60.0, "current": 1, "total": 2, "unit": "steps",
  "eta_seconds": 0.1,
  "error": {"code": "TASK_FAILED", "message": "m", "failed_stage": null, "engine": null,
    "exit_code": null, "classification": null, "classification_is_heuristic": false,
    "failure_id": null, "log_sources": []},
  "result": {"warning": null},
  "runs": [{
    "run_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", "kind": "continue",
    "continued_from_status": "failed", "started_at": "2024-05-01T10:00:00Z",
    "ended_at": "2024-05-01T10:00:00.500Z",
    "logs": {"brush": {"source": "brush", "path": "/p/logs/brush.log", "root": "/p/logs",
      "file_id": "1:0:2", "start": 5, "end": 9, "activity": true, "activity_complete": true}},
    "error": {"code": "TASK_FAILED", "message": "m", "failed_stage": "trainingSplats",
      "engine": "brush", "exit_code": -1, "classification": "brush_gpu",
      "classification_is_heuristic": true, "classification_version": 0,
      "termination": {"exitCode": null, "signal": 9, "coreDumped": false},
      "failure_id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f", "log_sources": ["brush"]},
    "last_engine": "brush", "last_exit_code": -1,
    "brush_executions": [{"operation": null, "processId": 7,
      "startedAt": "2024-05-01T10:00:00Z", "endedAt": null, "exitCode": null, "backend": null,
      "device": null, "config": {}, "configuration": null}],
    "current_brush_execution": 0,
    "resolved_hardware": {
      "selection": {"localDeviceId": "gpu-1", "deviceKind": "integratedGpu",
        "selectionConfidence": "uniqueModel"},
      "deviceName": "X", "deviceVendor": "Intel", "brushDevice": "0", "brushTotalMemoryMb": null,
      "colmapBackend": "cpu", "colmapGpuIndex": null, "baBackend": "ceres",
      "deviceSummary": "X", "selectionConfidence": "uniqueModel"}}],
  "client_request_id": "r", "request_parameters": {"frameRemovalFps": 2},
  "recent_events": [{"taskId": null, "runId": null, "revision": 7, "sequence": 5,
    "timestamp": "2024-05-01T10:00:00Z", "kind": "log", "level": "info",
    "stage": "trainingSplats", "engine": null, "progress": 0.1, "stageProgress": null,
    "indeterminate": false, "message": "m", "current": null, "total": null, "unit": null,
    "elapsedMs": 0, "acceleration": null}]})";

size_t members(std::string_view text) { return json::read<json::Value>(text)->object()->size(); }

TEST(TaskRecords, Tasks) {
  check_record<TaskRecord>({
      {kSmallestTask, kSmallestTaskWritten},
      {kFullTask, kFullTask},
      {"{}", "missing field `schema_version`"},
      {R"({"status": "Running"})", "unknown variant `Running`, expected one of `created`, `star"},
      {R"({"task_id": 5})", "invalid type, expected a string"},
      {R"({"task_id": "5"})", "UUID parsing failed: "},
      {R"({"schema_version": 4294967296})", "integer out of range"},
      {R"({"configuration": null})", "invalid type"},
      {R"({"configuration": "fast"})", "invalid type, expected an object"},
  });
  EXPECT_EQ(members(kSmallestTaskWritten), 42u);
  EXPECT_EQ(members(kFullTask), 49u);
}

TEST(TaskRecords, WhatTheConsoleHasBegunGoesOnElsewhere) {
  TaskRecord task{.source = "cli", .runs = {TaskRun()}};
  EXPECT_TRUE(is_run_by_console(task));
  task.runs.emplace_back();
  EXPECT_FALSE(is_run_by_console(task));
  EXPECT_FALSE(is_run_by_console(TaskRecord{.source = "gui", .runs = {TaskRun()}}));
}

TEST(TaskRecords, RunsAndErrors) {
  check_record<TaskRun>({
      {R"({"run_id": "0D9B1F5C1C534A438F0A6A2F0A1B9C77", "kind": "start", "notes": 1,
           "started_at": "2024-05-01T18:00:00+01:00", "logs": {}, "brush_executions": []})",
       R"({"run_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", "kind": "start",
           "started_at": "2024-05-01T17:00:00Z", "ended_at": null, "logs": {}, "error": null,
           "last_engine": null, "last_exit_code": null})"},
      {R"({"runId": 1})", "missing field `run_id`"},
      {R"({"logs": []})", "invalid type, expected an object"},
      {R"({"last_exit_code": 4294967295})", "integer out of range"},
  });
  check_record<TaskError>({
      {R"({"code": "A", "message": "m", "classification_is_heuristic": false, "log_sources": []})",
       R"({"code": "A", "message": "m", "failed_stage": null, "engine": null, "exit_code": null,
           "classification": null, "classification_is_heuristic": false, "failure_id": null,
           "log_sources": []})"},
      {R"({"code": "A", "message": "m"})", "missing field `classification_is_heuristic`"},
      {R"(["A", "m", null, null, null, null, false, null, null, null])", "invalid length 10"},
  });
}

TEST(TaskRecords, TheListOfTasksIsWrittenSortedAndLosesNothing) {
  const std::string id = "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77";
  const std::string list =
      fmt::format(R"({{"tasks": {{"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f": {}, "{}": {}}}}})",
                  kSmallestTask, id, kFullTask);
  const std::string text = *json::sorted_text(*json::read<TaskListFile>(list));
  const auto read_again = *json::read<TaskListFile>(text);
  EXPECT_EQ(text, *json::sorted_text(read_again));
  const std::string task = *json::compact_text(read_again.tasks.at(*Uuid::parse(id)));
  EXPECT_TRUE(
      json::equivalent(*json::read<json::Value>(task), *json::read<json::Value>(kFullTask)));

  EXPECT_THAT(text, testing::StartsWith("{\n  \"tasks\": {\n    \"" + id +
                                        "\": {\n      \"actual_configuration\": {\n"
                                        "        \"x\": 18446744073709551615,"));
  EXPECT_THAT(text, testing::HasSubstr("\"progress\": 0.10000000149011612,"));
  EXPECT_THAT(text, testing::HasSubstr("\"eta_seconds\": 0.1,"));
  EXPECT_EQ(*json::sorted_text(TaskListFile{}), "{\n  \"tasks\": {}\n}");
  // One task without settings would make the whole list unreadable.
  EXPECT_FALSE(json::sorted_text(TaskListFile{{{Uuid(), TaskRecord{}}}}));
}

TEST(TaskRecords, ListsOfTasks) {
  check_record<TaskListFile>({
      {"{}", R"({"tasks": {}})"},
      {"[]", R"({"tasks": {}})"},
      {R"({"tasks": []})", "invalid type, expected an object"},
      {R"({"tasks": {"x": {}}})", "UUID parsing failed: "},
      // The later one of two that have the same id.
      {fmt::format(R"({{"tasks": {{"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f": {},
                                   "5F0C2A9E6F0B4F0E9D8A3B1A7C1D2E3F": {}}}}})",
                   kFullTask, kSmallestTask),
       fmt::format(R"({{"tasks": {{"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f": {}}}}})",
                   kSmallestTaskWritten)},
  });
}

TEST(TaskRecords, LogRequests) {
  check_record<LogRequest>({
      {R"({"task_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", "tail_lines": 0, "sources": []})",
       R"({"task_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", "sources": [], "tail_lines": 0})"},
      {R"(["0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", null, null, null, null, null])",
       R"({"task_id": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77"})"},
      {R"(["0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77", null, null, null, null])", "invalid length 5"},
      {R"({"limit": 1})",
       "unknown field `limit`, expected one of `task_id`, `run_id`, `sources`, `cursor`, "
       "`tail_lines`, `max_bytes`"},
      {R"({"tail_lines": 10.5})", "invalid type"},
      {R"({"sources": "brush"})", "invalid type, expected an array"},
  });
}

TEST(TaskRecords, GenerationRequests) {
  constexpr std::string_view inputs = R"({"mode": "materials", "items": []})";
  check_record<InspectPath>({
      {R"({"input_path": "/a.mp4", "quality": "fast", "generation_policy": null})",
       R"({"input_path": "/a.mp4", "quality": "fast", "generation_policy": null,
           "source_project_id": null})"},
      {R"({"input_path": "/a.mp4"})", "missing field `quality`"},
      {R"({"input_path": "/a.mp4", "quality": "fast", "source_project_id": "x"})",
       "UUID parsing failed: "},
  });
  check_record<InspectCaptures>({
      {fmt::format(R"({{"quality": "fast", "inputs": {}}})", inputs),
       fmt::format(R"({{"inputs": {}, "quality": "fast", "generation_policy": null,
                        "source_project_id": null}})",
                   inputs)},
  });
  check_record<CreateFromCaptures>({
      {fmt::format(R"({{"inputs": {}, "quality": "high", "client_request_id": "r",
                        "answers": {{"inputs": {{"a": {{"image_order": "exhaustive"}}}}}}}})",
                   inputs),
       fmt::format(R"({{"inputs": {}, "quality": "high", "client_request_id": "r",
                        "generation_policy": null, "source_project_id": null,
                        "preflight_id": null, "input_source_identity": null,
                        "answers": {{"inputs": {{"a": {{
                          "input_projection": null, "small_images": null,
                          "image_order": "exhaustive", "camera_relation": null}}}},
                          "model_condition": null}},
                        "gpu_selection": null}})",
                   inputs)},
      {R"({"answers": null})", "invalid type"},
      {R"({"answers": {"inputs": {"a": {"model_condition": "good"}}}})",
       "unknown field `model_condition`"},
  });
  check_record<CatalogGenerationRequest>({
      {R"([null, null, "id", "/new.mp4", "video", "/projects", null, null, true])",
       R"({"generationPolicy": null, "reshootOptions": null, "sourceProjectId": "id",
           "reshootPath": "/new.mp4", "inputType": "video", "projectsRoot": "/projects",
           "workspaceTaskId": null, "quality": null, "plannerEnabled": true,
           "gpuSelection": null})"},
      {R"([null, null, "id", "/new.mp4", "video", "/projects", null, null])", "invalid length "},
      {R"({"sourceProjectId": "id", "reshootPath": "/new", "inputType": "images"})",
       "missing field `projectsRoot`"},
  });
  check_record<Answers>({
      {R"({"small_images": true, "model_condition": "good"})",
       R"({"input_projection": null, "small_images": true, "image_order": null,
           "model_condition": "good", "camera_relation": null})"},
      {R"({"inputs": {}})", "unknown field `inputs`"},
  });
}

}  // namespace
}  // namespace torvane::tasks
