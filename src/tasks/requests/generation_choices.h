// What a new model is to be made of, and how, by whoever asks for it: the console, the window's
// pages or an agent.
#pragma once

#include "pipeline/inputs/generation_inputs.h"
#include "pipeline/state/reshoot_recipe.h"
#include "presets/generation_policy.h"
#include "process/hardware.h"
#include "tasks/records/task_record.h"

namespace torvane::tasks {

struct GenerationChoices {
  std::optional<pipeline::GenerationInputs> inputs;  // older requests name only a path
  presets::GenerationPolicy policy;
  std::optional<Uuid> base_project;                 // of the finished project that is added to
  std::optional<pipeline::ReshootOptions> reshoot;  // and how
  std::optional<process::GpuSelection> gpu;

  static const json::Type& json();
};

// As a task keeps them: the parameters of its request.
Result<json::Value> request_parameters(const GenerationChoices& choices);
// What they say, whatever else they hold. Without inputs they name only a path.
Result<GenerationChoices> read_choices(const std::optional<json::Value>& parameters);
// What a task was asked for, always with its inputs.
Result<GenerationChoices> choices_of(const TaskRecord& task);

}  // namespace torvane::tasks
