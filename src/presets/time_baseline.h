// How long a generation takes on a middle-class machine, before the history of this one corrects
// it.
#pragma once

#include <limits>

#include "presets/training_preset.h"

namespace torvane::presets {

struct MatchedCapture {
  uint64_t pictures = 0;
  bool sequential = false;  // else every picture is compared with every other
};
// So many pairs of pictures are compared, about: the work that grows fastest with a capture.
uint64_t estimate_pairs(const std::vector<MatchedCapture>& captures);

// What is done by the processor, with so many threads, for want of a graphics card that could.
struct ProcessorWork {
  double threads = 1;
  bool trains = true;  // else it only finds the cameras
  // For so many there is memory while features are found.
  double feature_threads = std::numeric_limits<double>::infinity();
};

// What captures ask for beyond the number of their pictures.
struct CaptureWork {
  std::optional<uint64_t> pairs;  // that will be compared; without them it is a video
  // In all frames of all videos: each is decoded, whether it is chosen or not.
  uint64_t video_pixels = 0;
};

// What the steps of a generation take, in milliseconds. Publishing the model always takes as long.
constexpr double kPublicationMillis = 5000;
struct StepTimes {
  double pictures = 0, features = 0, matching = 0, cameras = 0, training = 0;

  friend StepTimes operator*(const StepTimes& t, double factor) {
    return {t.pictures * factor, t.features * factor, t.matching * factor, t.cameras * factor,
            t.training * factor};
  }
};

// Without a preset that of the tier with automatic optimisation off is taken.
StepTimes estimate_step_times(uint64_t frames, Quality tier, ProjectInputType input,
                              uint32_t image_width,
                              const std::optional<ResolvedBrushTrainingPreset>& preset,
                              const std::optional<ProcessorWork>& processor = {},
                              const CaptureWork& work = {});
// All of them together.
uint64_t estimate_generation_millis(uint64_t frames, Quality tier, ProjectInputType input,
                                    uint32_t image_width,
                                    const std::optional<ResolvedBrushTrainingPreset>& preset,
                                    const std::optional<ProcessorWork>& processor = {},
                                    const CaptureWork& work = {});

}  // namespace torvane::presets
