// How many splats a capture is worth, by what its sparse model shows of it.
#pragma once

#include <cstdint>
#include <optional>

#include "base/enumerations.h"
#include "base/result.h"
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

// Every failure below says "Cannot calculate Splat budget from invalid training data".
std::unexpected<Error> invalid_training_data_budget_error();

Result<uint32_t> splat_budget_formula(uint64_t effective_pixels, uint64_t tracked_points,
                                      uint64_t observations, double coefficient);

// 0.2, 0.4 and 0.5.
double splat_budget_coefficient(Quality tier);

// The splats that a saved budget allows, when it still holds for a model with this many points and
// is of the form that the tier requires: `high` takes version 1, the others version 2 made for
// this training resolution.
Result<uint32_t> compute_splat_budget_for_mode(const FineSplatBudget& saved, uint64_t sparse_points,
                                               Quality tier, uint32_t training_max_resolution);

}  // namespace torvane::presets
