// One training of a run's dataset, with the smaller one that follows where the graphics card has
// too little memory.
#pragma once

#include "pipeline/run/run.h"
#include "pipeline/training/initialization.h"

namespace torvane::pipeline {

bool ran_out_of_graphics_memory(const Error& error);
// The next smaller settings after that failure; nothing when there are none with which every splat
// that the training begins with has its place.
Result<std::optional<presets::ResolvedBrushTrainingPreset>> smaller_trainer_settings(
    const Run& run, const Error& failure,
    const std::optional<TrustedInitialization>& initialization = {});

// Trains with the settings in the state, and when the card runs out of memory once more with the
// next smaller profile. The state tells of that before it begins, so that a run which is stopped in
// it goes on with it, and none does it twice. Gives the model file.
Result<Path> run_brush_training(Run& run, const engines::TrainingGpu& gpu,
                                const std::optional<TrustedInitialization>& initialization = {});

}  // namespace torvane::pipeline
