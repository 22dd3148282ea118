// What is remembered of a folder or list of photos.
#pragma once

#include <cstdint>

#include "json/json.h"

namespace torvane::media {

// Sequences of more images are started only after the user has agreed.
constexpr uint64_t kLargeSequence = 500;

struct ImageSequenceInfo {
  uint64_t image_count = 0;
  // As a viewer shows the first picture; of several stored sizes, the largest width and height.
  uint32_t width = 0;
  uint32_t height = 0;
  bool has_alpha = false;
  bool requires_large_sequence_confirmation = false;

  static const json::Type& json();
};

}  // namespace torvane::media
