// From inspected captures to a running task.
#pragma once

#include "commands/tasks/run_tasks.h"
#include "pipeline/state/reshoot_recipe.h"

namespace torvane::commands {

struct StartGuiInputs {
  pipeline::GenerationInputs inputs;  // with the identities that the inspection gave
  Quality quality = Quality::kBalanced;
  std::optional<Path> projects_root;  // else the settings'
  std::optional<Uuid> workspace_task_id;
  std::optional<Uuid> base_project_id;  // of the finished project that is added to
  std::optional<pipeline::ReshootOptions> reshoot_options;
  std::optional<process::GpuSelection> gpu_selection;
  std::optional<presets::GenerationPolicy> generation_policy;
  static const json::Type& json();
};

ServiceResult<TaskStartReply> start_gui_inputs(Services& services, const StartGuiInputs& request);

}  // namespace torvane::commands
