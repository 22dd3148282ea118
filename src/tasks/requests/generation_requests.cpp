#include "tasks/requests/generation_requests.h"

#include "json/json.h"
#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(CaptureAnswers, kRefuseUnknown,
            nullable("input_projection", &CaptureAnswers::input_projection),
            nullable("small_images", &CaptureAnswers::small_images),
            nullable("image_order", &CaptureAnswers::image_order),
            nullable("camera_relation", &CaptureAnswers::camera_relation).by_position());

JSON_RECORD(AllAnswers, kRefuseUnknown, defaulted("inputs", &AllAnswers::inputs),
            nullable("model_condition", &AllAnswers::model_condition));

JSON_RECORD(Answers, kRefuseUnknown, nullable("input_projection", &Answers::input_projection),
            nullable("small_images", &Answers::small_images),
            nullable("image_order", &Answers::image_order),
            nullable("model_condition", &Answers::model_condition),
            nullable("camera_relation", &Answers::camera_relation));

JSON_RECORD(InspectPath, kRefuseUnknown, required("input_path", &InspectPath::input_path),
            required("quality", &InspectPath::quality),
            nullable("generation_policy", &InspectPath::generation_policy),
            nullable("source_project_id", &InspectPath::base_project_id));

JSON_RECORD(InspectCaptures, kRefuseUnknown, required("inputs", &InspectCaptures::inputs),
            required("quality", &InspectCaptures::quality),
            nullable("generation_policy", &InspectCaptures::generation_policy),
            nullable("source_project_id", &InspectCaptures::base_project_id));

JSON_RECORD(CreateFromCaptures, kRefuseUnknown, required("inputs", &CreateFromCaptures::inputs),
            required("quality", &CreateFromCaptures::quality),
            required("client_request_id", &CreateFromCaptures::client_request_id),
            nullable("generation_policy", &CreateFromCaptures::generation_policy),
            nullable("source_project_id", &CreateFromCaptures::base_project_id),
            nullable("preflight_id", &CreateFromCaptures::preflight_id),
            nullable("input_source_identity", &CreateFromCaptures::input_source_identity),
            defaulted("answers", &CreateFromCaptures::answers),
            nullable("gpu_selection", &CreateFromCaptures::gpu_selection));

JSON_RECORD(CreateFromPath, kRefuseUnknown,
            nullable("generation_policy", &CreateFromPath::generation_policy),
            required("input_path", &CreateFromPath::input_path),
            required("quality", &CreateFromPath::quality),
            required("client_request_id", &CreateFromPath::client_request_id),
            nullable("source_project_id", &CreateFromPath::base_project_id),
            nullable("reshoot_options", &CreateFromPath::reshoot_options),
            nullable("preflight_id", &CreateFromPath::preflight_id),
            nullable("input_source_identity", &CreateFromPath::input_source_identity),
            defaulted("answers", &CreateFromPath::answers),
            nullable("gpu_selection", &CreateFromPath::gpu_selection));

JSON_RECORD(CatalogGenerationRequest,
            nullable("generationPolicy", &CatalogGenerationRequest::generation_policy),
            nullable("reshootOptions", &CatalogGenerationRequest::reshoot_options),
            required("sourceProjectId", &CatalogGenerationRequest::base_project_id),
            required("reshootPath", &CatalogGenerationRequest::reshoot_path),
            required("inputType", &CatalogGenerationRequest::input_type),
            required("projectsRoot", &CatalogGenerationRequest::projects_root),
            nullable("workspaceTaskId", &CatalogGenerationRequest::workspace_task_id),
            nullable("quality", &CatalogGenerationRequest::quality),
            nullable("plannerEnabled", &CatalogGenerationRequest::planner_enabled).by_position(),
            nullable("gpuSelection", &CatalogGenerationRequest::gpu_selection));

}  // namespace torvane::tasks
