#include "presets/time_baseline.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "presets/reconstruction_settings.h"

namespace torvane::presets {
namespace {

// So many threads of a processor are as fast as the machine that the costs below are of. Measured
// with COLMAP 4.2 and the engine kit's trainer.
constexpr double kForPictures = 40, kForReconstruction = 4, kForTraining = 12;

// The engines of a step take so long to start.
constexpr double kStart = 3000;

// With what follows it and, where a walk comes back to its places, with what looks alike.
constexpr uint64_t kPairsInSequence = 20, kPairsOfSimilar = 30;

}  // namespace

uint64_t estimate_pairs(const std::vector<MatchedCapture>& captures) {
  uint64_t pairs = 0, before = 0;
  for (const auto& [pictures, sequential] : captures) {
    pairs += pictures * (sequential ? kPairsInSequence : pictures / 2);
    const uint64_t between = before * pictures;
    pairs += between > kMostPairsBetweenCaptures ? pictures * kPairsOfSimilar : between;
    before += pictures;
  }
  return pairs;
}

StepTimes estimate_step_times(uint64_t frames, Quality tier, ProjectInputType input,
                              uint32_t image_width,
                              const std::optional<ResolvedBrushTrainingPreset>& preset,
                              const std::optional<ProcessorWork>& processor,
                              std::optional<uint64_t> pairs) {
  const double n = std::max<uint64_t>(frames, 1);
  // The pixels of an image reduced to this longer edge, in units of one of 1920.
  const auto area = [&](uint32_t edge) {
    const double side = std::min(std::max(image_width, 1u), edge) / 1920.0;
    return side * side;
  };
  const AutomaticQualitySettings settings = automatic_quality_settings(tier);
  const BrushTrainingPreset training =
      (preset ? *preset : quality_brush_preset(tier, false, {}, {})).preset;

  const double taking_frames =
      input == ProjectInputType::kImages ? n * 10 : n * 30 * area(settings.working_max_edge);
  const double features = n * (40 + 60 * area(settings.sfm_max_image_size));
  const double compared = pairs ? static_cast<double>(*pairs) : n * kPairsInSequence;
  const double matching = compared * 5 * settings.automatic.sfm_max_features / 8192;
  const double reconstruction = n * 400 * (1 + n / 1000);
  const double steps = training.total_steps * (10 + 20 * area(training.max_resolution));
  const auto slower = [&](double threads) {
    return processor ? std::max(threads / processor->threads, 1.0) : 1;
  };
  return {.pictures = kStart + taking_frames,
          .features = kStart + slower(kForPictures) * features,
          .matching = kStart + slower(kForPictures) * matching,
          .cameras = kStart + slower(kForReconstruction) * reconstruction,
          .training = kStart + (processor && processor->trains ? slower(kForTraining) : 1) * steps};
}

uint64_t estimate_generation_millis(uint64_t frames, Quality tier, ProjectInputType input,
                                    uint32_t image_width,
                                    const std::optional<ResolvedBrushTrainingPreset>& preset,
                                    const std::optional<ProcessorWork>& processor,
                                    std::optional<uint64_t> pairs) {
  const StepTimes times =
      estimate_step_times(frames, tier, input, image_width, preset, processor, pairs);
  return to_count(std::round(times.pictures + times.features + times.matching + times.cameras +
                             times.training + kPublicationMillis));
}

}  // namespace torvane::presets
