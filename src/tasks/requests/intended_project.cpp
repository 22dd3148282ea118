#include "tasks/requests/intended_project.h"

#include "json/json.h"
#include "platform/random.h"
#include "project/project_paths.h"

namespace torvane::tasks {
namespace {

// What of a request never changes between two starts of its task. The graphics card and the
// generation policy may: the task settles them.
struct RequestIdentity {
  Path input_path;
  Quality quality = Quality::kFast;
  std::optional<uint32_t> ordinary_image_preparation_version;
  std::optional<uint32_t> camera_grouping_policy_version;
  std::optional<uint32_t> ba_policy_version;
  std::optional<engines::BrushExecutionOptions> brush_execution_options;
  static const json::Type& json();
};
JSON_RECORD(RequestIdentity, required("inputPath", &RequestIdentity::input_path),
            required("quality", &RequestIdentity::quality),
            nullable("ordinaryImagePreparationVersion",
                     &RequestIdentity::ordinary_image_preparation_version),
            nullable("cameraGroupingPolicyVersion",
                     &RequestIdentity::camera_grouping_policy_version),
            nullable("baPolicyVersion", &RequestIdentity::ba_policy_version),
            nullable("brushExecutionOptions", &RequestIdentity::brush_execution_options));

std::string_view folder_prefix(const TaskRecord& task) {
  if (task.task_kind == "reshoot") return "reshoot";
  return task.input_type == ProjectInputType::kImages ? "images" : "project";
}

}  // namespace

Result<project::ProjectCreationIntent> build_creation_intent(const TaskRecord& task,
                                                             const Uuid& run_id) {
  const auto identity = TRY(json::compact_text(RequestIdentity{
      task.input_path, task.quality, task.ordinary_image_preparation_version,
      task.camera_grouping_policy_version, task.ba_policy_version, task.brush_execution_options}));
  const std::string folder = fmt::format("{}-{}", folder_prefix(task), local_time_name(now()));
  project::ProjectCreationIntent intent = {
      .ordinary_image_preparation_version = task.ordinary_image_preparation_version,
      .camera_grouping_policy_version = task.camera_grouping_policy_version,
      .ba_policy_version = task.ba_policy_version,
      .brush_execution_options = task.brush_execution_options,
      .intent_id = task.task_id,
      .project_id = platform::random_uuid(),
      .task_id = task.task_id,
      .creating_run_id = run_id,
      .project_path = project::unique_child_path(task.projects_root, folder),
      .request_identity = identity};
  TRY(json::compact_text(intent));  // a folder that is no text could not be remembered
  return intent;
}

}  // namespace torvane::tasks
