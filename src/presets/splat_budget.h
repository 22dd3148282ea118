// How many splats a capture is worth, by what its sparse model shows of it.
#pragma once

#include <cstdint>
#include <optional>

#include "base/enumerations.h"
#include "json/type.h"

namespace torvane::presets {

// A budget with everything it was computed from. Version 1 counts pixels at full size and knows no
// tier; version 2 counts them at the training size, by the tier's coefficient.
struct FineSplatBudget {
  uint32_t version = 0;
  double coefficient = 0;
  uint64_t registered_images = 0;
  uint64_t effective_pixels = 0;
  uint64_t sparse_points = 0;
  uint64_t tracked_points = 0;  // points that some registered image sees
  uint64_t observations = 0;
  double mean_track_length = 0;
  uint32_t requested_max_splats = 0;
  std::optional<Quality> quality;
  std::optional<uint32_t> training_max_resolution;

  bool operator==(const FineSplatBudget&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::presets
