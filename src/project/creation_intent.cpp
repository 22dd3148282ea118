#include "project/creation_intent.h"

namespace torvane::project {
JSON_RECORD(ProjectCreationIntent,
            optional("ordinaryImagePreparationVersion",
                     &ProjectCreationIntent::ordinary_image_preparation_version),
            optional("cameraGroupingPolicyVersion",
                     &ProjectCreationIntent::camera_grouping_policy_version),
            optional("baPolicyVersion", &ProjectCreationIntent::ba_policy_version),
            optional("brushExecutionOptions", &ProjectCreationIntent::brush_execution_options),
            required("intentId", &ProjectCreationIntent::intent_id),
            required("projectId", &ProjectCreationIntent::project_id),
            required("taskId", &ProjectCreationIntent::task_id),
            required("creatingRunId", &ProjectCreationIntent::creating_run_id),
            required("projectPath", &ProjectCreationIntent::project_path),
            required("requestIdentity", &ProjectCreationIntent::request_identity));

JSON_RECORD(ProjectCreationState, required("intent", &ProjectCreationState::intent),
            required("ready", &ProjectCreationState::ready));

bool ProjectCreationIntent::same_creation(const ProjectCreationIntent& other) const {
  return intent_id == other.intent_id && project_id == other.project_id &&
         task_id == other.task_id && same_path(project_path, other.project_path) &&
         request_identity == other.request_identity;
}

}  // namespace torvane::project
