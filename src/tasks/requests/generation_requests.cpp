#include "tasks/requests/generation_requests.h"

#include "json/json.h"
#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(SourceAnswers, kRefuseUnknown,
            nullable("input_projection", &SourceAnswers::input_projection),
            nullable("small_images", &SourceAnswers::small_images),
            nullable("image_order", &SourceAnswers::image_order),
            nullable("camera_relation", &SourceAnswers::camera_relation).by_position());

JSON_RECORD(MaterialAnswers, kRefuseUnknown, defaulted("inputs", &MaterialAnswers::inputs),
            nullable("model_condition", &MaterialAnswers::model_condition));

JSON_RECORD(Answers, kRefuseUnknown, nullable("input_projection", &Answers::input_projection),
            nullable("small_images", &Answers::small_images),
            nullable("image_order", &Answers::image_order),
            nullable("model_condition", &Answers::model_condition),
            nullable("camera_relation", &Answers::camera_relation));

JSON_RECORD(InspectRequest, kRefuseUnknown, required("input_path", &InspectRequest::input_path),
            required("quality", &InspectRequest::quality),
            nullable("generation_policy", &InspectRequest::generation_policy),
            nullable("source_project_id", &InspectRequest::source_project_id));

JSON_RECORD(Request, kRefuseUnknown, required("inputs", &Request::inputs),
            required("quality", &Request::quality),
            nullable("generation_policy", &Request::generation_policy),
            nullable("source_project_id", &Request::source_project_id));

JSON_RECORD(Create, kRefuseUnknown, required("inputs", &Create::inputs),
            required("quality", &Create::quality),
            required("client_request_id", &Create::client_request_id),
            nullable("generation_policy", &Create::generation_policy),
            nullable("source_project_id", &Create::source_project_id),
            nullable("preflight_id", &Create::preflight_id),
            nullable("input_source_identity", &Create::input_source_identity),
            defaulted("answers", &Create::answers),
            nullable("gpu_selection", &Create::gpu_selection));

JSON_RECORD(CreateRequest, kRefuseUnknown,
            nullable("generation_policy", &CreateRequest::generation_policy),
            required("input_path", &CreateRequest::input_path),
            required("quality", &CreateRequest::quality),
            required("client_request_id", &CreateRequest::client_request_id),
            nullable("source_project_id", &CreateRequest::source_project_id),
            nullable("reshoot_options", &CreateRequest::reshoot_options),
            nullable("preflight_id", &CreateRequest::preflight_id),
            nullable("input_source_identity", &CreateRequest::input_source_identity),
            defaulted("answers", &CreateRequest::answers),
            nullable("gpu_selection", &CreateRequest::gpu_selection));

JSON_RECORD(CatalogGenerationRequest,
            nullable("generationPolicy", &CatalogGenerationRequest::generation_policy),
            nullable("reshootOptions", &CatalogGenerationRequest::reshoot_options),
            required("sourceProjectId", &CatalogGenerationRequest::source_project_id),
            required("reshootPath", &CatalogGenerationRequest::reshoot_path),
            required("inputType", &CatalogGenerationRequest::input_type),
            required("projectsRoot", &CatalogGenerationRequest::projects_root),
            nullable("workspaceTaskId", &CatalogGenerationRequest::workspace_task_id),
            nullable("quality", &CatalogGenerationRequest::quality),
            nullable("plannerEnabled", &CatalogGenerationRequest::planner_enabled).by_position(),
            nullable("gpuSelection", &CatalogGenerationRequest::gpu_selection));

}  // namespace torvane::tasks
