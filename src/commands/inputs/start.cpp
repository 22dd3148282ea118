#include "commands/inputs/start.h"

#include "json/record.h"
#include "pipeline/inputs/input_paths.h"
#include "project/app_settings.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::commands {

JSON_RECORD(StartGuiInputs, required("inputs", &StartGuiInputs::inputs),
            required("quality", &StartGuiInputs::quality),
            optional("projectsRoot", &StartGuiInputs::projects_root),
            optional("workspaceTaskId", &StartGuiInputs::workspace_task_id),
            optional("sourceProjectId", &StartGuiInputs::base_project_id),
            optional("reshootOptions", &StartGuiInputs::reshoot_options),
            optional("gpuSelection", &StartGuiInputs::gpu_selection),
            optional("generationPolicy", &StartGuiInputs::generation_policy));

ServiceResult<TaskStartReply> start_gui_inputs(Services& services, const StartGuiInputs& request) {
  const auto policy =
      TRY(tasks::current_policy(request.generation_policy.value_or(presets::GenerationPolicy())));
  TRY(services.imports.check_none_runs());  // before there is a task that can't begin
  const auto settings = TRY(project::load_app_settings());
  auto parameters = TRY(tasks::request_parameters({.inputs = request.inputs,
                                                   .policy = policy,
                                                   .base_project = request.base_project_id,
                                                   .reshoot = request.reshoot_options,
                                                   .gpu = request.gpu_selection}));
  return start_reply(TRY(services.tasks.create_and_start(
      {.source = "gui",
       .input_path = pipeline::primary_input_path(request.inputs),
       .projects_root = request.projects_root.value_or(settings.projects_root),
       .parameters = std::move(parameters),
       .task_id = request.workspace_task_id,
       .quality = request.quality,
       .planner_enabled = settings.planner_enabled})));
}

}  // namespace torvane::commands
