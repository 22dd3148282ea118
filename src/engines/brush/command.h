// What the trainer is started with for one training.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engines/brush/execution.h"
#include "engines/graphics_cards/gpu_selection.h"

namespace torvane::engines {

struct BrushTraining {
  Path dataset;        // images and a sparse model, and perhaps a model to begin with
  Path export_folder;  // of this training alone
  presets::BrushTrainingPreset preset;
  AlphaInterpretation alpha = AlphaInterpretation::kRuntimeDefault;
  TrainingGpu gpu;
  // Of the model to begin with, when there is one and it is known.
  std::optional<uint32_t> initial_sh_degree;
  std::optional<WarmStartParameters> warm_start;  // instead of the degree
};

// The file that the trainer is told to write. It may add an ending of its own.
inline constexpr std::string_view kTrainerExport = "final.ply.tmp";

Result<std::vector<std::string>> build_trainer_arguments(const BrushTraining& training);

// Added to our own environment, which is also looked at.
std::vector<std::pair<std::string, std::string>> build_trainer_environment(const TrainingGpu& gpu);

}  // namespace torvane::engines
