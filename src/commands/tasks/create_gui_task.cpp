#include "commands/tasks/create_gui_task.h"

#include "json/record.h"
#include "tasks/requests/seen_capture.h"

namespace torvane::commands {
namespace {

Result<json::Value> parameters_of(const CreateGuiTask& request,
                                  const std::optional<std::string>& identity) {
  json::Value parameters = json::Object();
  const auto projection =
      request.input_projection ? request.input_projection : request.video_projection;
  parameters.set("videoProjection", name_of(projection.value_or(VideoProjection::kAuto)));
  parameters.set("videoSourceIdentity", TRY(json::to_value(identity)));
  parameters.set(
      "imageMatchingStrategy",
      name_of(request.image_matching_strategy.value_or(ImageMatchingStrategy::kExhaustive)));
  parameters.set(
      "generationPolicy",
      TRY(json::to_value(request.generation_policy.value_or(presets::GenerationPolicy()))));
  parameters.set("gpuSelection", TRY(json::to_value(request.gpu_selection)));
  return parameters;
}

}  // namespace

JSON_RECORD(CreateGuiTask, required("path", &CreateGuiTask::path),
            required("quality", &CreateGuiTask::quality),
            required("projectsRoot", &CreateGuiTask::projects_root),
            optional("plannerEnabled", &CreateGuiTask::planner_enabled),
            optional("workspaceTaskId", &CreateGuiTask::workspace_task_id),
            optional("videoProjection", &CreateGuiTask::video_projection),
            optional("videoSourceIdentity", &CreateGuiTask::video_source_identity),
            optional("inputProjection", &CreateGuiTask::input_projection),
            optional("inputSourceIdentity", &CreateGuiTask::input_source_identity),
            optional("imageMatchingStrategy", &CreateGuiTask::image_matching_strategy),
            optional("generationPolicy", &CreateGuiTask::generation_policy),
            optional("gpuSelection", &CreateGuiTask::gpu_selection));

ServiceResult<std::optional<Uuid>> workspace_task_id(const std::optional<std::string>& text) {
  if (!text) return std::nullopt;
  if (const auto id = Uuid::parse(*text)) return id;
  return fail("INVALID_ARGUMENT", "工作区任务 ID 无效");
}

ServiceResult<tasks::TaskRecord> create_gui_task(Services& services, const CreateGuiTask& request) {
  const auto& identity =
      request.input_source_identity ? request.input_source_identity : request.video_source_identity;
  if (identity) TRY(tasks::check_seen_capture(request.path, *identity));
  const auto task_id = TRY(workspace_task_id(request.workspace_task_id));
  const json::Value parameters = TRY(parameters_of(request, identity));
  return services.tasks.create({.source = "gui",
                                .input_path = request.path,
                                .projects_root = request.projects_root,
                                .parameters = parameters,
                                .task_id = task_id,
                                .quality = request.quality,
                                .planner_enabled = request.planner_enabled.value_or(true)});
}

}  // namespace torvane::commands
