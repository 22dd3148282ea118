#include "presets/time_baseline.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "presets/reconstruction_settings.h"

namespace torvane::presets {
namespace {

// So many threads of a processor find cameras as fast as the machine that the costs of a card are
// of.
constexpr double kForReconstruction = 4;

// In milliseconds of one thread, measured with COLMAP 4.2 on photos: finding the features of a
// picture, and more for each million pixels; and decoding a million pixels of a video, once for the
// times of its frames and once for the frames.
constexpr double kPicture = 100, kMegapixel = 1750, kVideoMegapixel = 7;
// The same of a pair with so many features in each picture. Most pairs of a large capture show
// nothing in common, and those take longest.
double compare(double features) { return features * (0.02 + features * 5.5e-6); }
// And of a step of the engine kit's trainer, also for each area of 1920 pixels.
constexpr double kTrainingStep = 45, kTrainingArea = 240;

// COLMAP finds more than the most that it is told, where there is as much to find.
constexpr double kMostFound = 1.25, kFoundInMegapixel = 8000;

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
                              const CaptureWork& work) {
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
  const double pairs = work.pairs ? static_cast<double>(*work.pairs) : n * kPairsInSequence;
  const double matching = pairs * 5 * settings.automatic.sfm_max_features / 8192;
  const double reconstruction = n * 400 * (1 + n / 1000);
  const double steps = training.total_steps * (10 + 20 * area(training.max_resolution));
  if (!processor)
    return {.pictures = kStart + taking_frames,
            .features = kStart + features,
            .matching = kStart + matching,
            .cameras = kStart + reconstruction,
            .training = kStart + steps};

  const double threads = processor->threads;
  const double cameras = std::max(kForReconstruction / threads, 1.0) * reconstruction;
  const double training_work =
      training.total_steps * (kTrainingStep + kTrainingArea * area(training.max_resolution));
  const double megapixels = 2.5 * area(settings.sfm_max_image_size);
  const double found =
      std::min(kMostFound * settings.automatic.sfm_max_features, kFoundInMegapixel * megapixels);
  const double decoding = kVideoMegapixel * static_cast<double>(work.video_pixels) / 1e6;
  return {
      .pictures = kStart + taking_frames + decoding / threads,
      .features = kStart + n * (kPicture + kMegapixel * megapixels) /
                               std::min(threads, processor->feature_threads),
      .matching = kStart + pairs * compare(found) / threads,
      .cameras = kStart + cameras,
      .training = kStart + (processor->trains ? std::max(training_work / threads, steps) : steps)};
}

uint64_t estimate_generation_millis(uint64_t frames, Quality tier, ProjectInputType input,
                                    uint32_t image_width,
                                    const std::optional<ResolvedBrushTrainingPreset>& preset,
                                    const std::optional<ProcessorWork>& processor,
                                    const CaptureWork& work) {
  const StepTimes times =
      estimate_step_times(frames, tier, input, image_width, preset, processor, work);
  return to_count(std::round(times.pictures + times.features + times.matching + times.cameras +
                             times.training + kPublicationMillis));
}

}  // namespace torvane::presets
