// How long a generation takes on a middle-class machine, before the history of this one corrects
// it.
#pragma once

#include "presets/training_preset.h"

namespace torvane::presets {

struct MatchedCapture {
  uint64_t pictures = 0;
  bool sequential = false;  // else every picture is compared with every other
};
// So many pairs of pictures are compared, about: the work that grows fastest with a capture.
uint64_t estimate_pairs(const std::vector<MatchedCapture>& captures);

// Without a preset that of the tier with automatic optimisation off is taken. On a machine without
// a graphics card so many threads of the processor do all the work. Without pairs it is a video.
uint64_t estimate_generation_millis(uint64_t frames, Quality tier, ProjectInputType input,
                                    uint32_t image_width,
                                    const std::optional<ResolvedBrushTrainingPreset>& preset,
                                    std::optional<double> processor_threads = {},
                                    std::optional<uint64_t> pairs = {});

}  // namespace torvane::presets
