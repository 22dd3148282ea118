// What a quality tier means for taking frames, features and matching, by the configuration in
// force.
#pragma once

#include "presets/config.h"

namespace torvane::presets {

// Feature extraction goes by them also with automatic optimisation off.
struct AutomaticQualitySettings {
  AutomaticQualityConfig automatic;
  double frame_ratio = 0;  // share of a video's frames with automatic optimisation off
  // Longer edges: of frames taken from a video, and for feature extraction.
  uint32_t working_max_edge = 0;
  uint32_t sfm_max_image_size = 0;
};
AutomaticQualitySettings automatic_quality_settings(Quality tier);

bool loop_detection_enabled(Quality tier, bool automatic_optimization);
bool two_view_tracks_configured(Quality tier, bool automatic_optimization);

// So many pairs between a capture and those before it are all compared; of more, only pictures that
// look alike.
constexpr uint64_t kMostPairsBetweenCaptures = 20'000;

struct ImageMatching {
  bool sequential = false;  // else every picture with every other
  bool loop_detection = false;

  bool operator==(const ImageMatching&) const = default;
};
ImageMatching choose_image_matching(Quality tier, bool automatic_optimization,
                                    ProjectInputType input, uint64_t image_count,
                                    ImageMatchingStrategy strategy);

}  // namespace torvane::presets
