// A task for one video or one folder of photos, made but not yet started.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct CreateGuiTask {
  Path path;
  Quality quality = Quality::kFast;
  Path projects_root;
  std::optional<bool> planner_enabled;
  std::optional<std::string> workspace_task_id;  // the new task's id
  // What the captures were when the user looked at them. The general ones win.
  std::optional<VideoProjection> video_projection, input_projection;
  std::optional<std::string> video_source_identity, input_source_identity;
  std::optional<ImageMatchingStrategy> image_matching_strategy;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<process::GpuSelection> gpu_selection;
  static const json::Type& json();
};
ServiceResult<tasks::TaskRecord> create_gui_task(Services& services, const CreateGuiTask& request);

// The id that a page gives to the task that it asks for.
ServiceResult<std::optional<Uuid>> workspace_task_id(const std::optional<std::string>& text);

}  // namespace torvane::commands
