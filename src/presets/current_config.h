// The configuration in force: the one of the run that this thread works for, else the one that the
// program was started with.
//
//   auto scope = enter_config_scope(resolve_saved_pipeline_config(task.configuration));
//   ... from here on, also on threads started by start_worker and parallel_for ...
//   current_pipeline_config()->shared.minimum_frames
#pragma once

#include "base/threads.h"
#include "presets/config.h"

namespace torvane::presets {

// Loads the built-in document, or the file named by KESTRANO_PIPELINE_CONFIG in its place, for the
// life of the process. Both programs call it before they read a tier, and end with the error's
// detail() when it fails: to go on would train for hours under numbers nobody asked for.
Result<> initialize_pipeline_config();
Result<PipelineConfig> load_pipeline_config(const std::optional<Path>& replacement);

// Never fails. Where initialize_pipeline_config() was forgotten, its failure ends the program here.
PipelineConfig current_pipeline_config();

// In force until the guard ends.
[[nodiscard]] inline RunScopeGuard enter_config_scope(PipelineConfig config) {
  return RunScopeGuard(std::move(config));
}

// The configuration of a task or project, from the document kept with it. One that can't be used
// any more is logged, and the configuration in force takes its place.
PipelineConfig resolve_saved_pipeline_config(const std::optional<json::Value>& saved);

}  // namespace torvane::presets
