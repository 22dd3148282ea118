#include "presets/splat_budget.h"

#include <cmath>
#include <limits>

#include "json/record.h"
#include "presets/tier_limits.h"

namespace torvane::presets {

JSON_RECORD(
    FineSplatBudget, required("version", &FineSplatBudget::version),
    required("coefficient", &FineSplatBudget::coefficient),
    required("registeredImages", &FineSplatBudget::registered_images),
    required("effectivePixels", &FineSplatBudget::effective_pixels),
    required("sparsePoints", &FineSplatBudget::sparse_points),
    required("trackedPoints", &FineSplatBudget::tracked_points),
    required("observations", &FineSplatBudget::observations),
    required("meanTrackLength", &FineSplatBudget::mean_track_length),
    required("requestedMaxSplats", &FineSplatBudget::requested_max_splats),
    optional("quality", &FineSplatBudget::quality).by_position(),
    optional("trainingMaxResolution", &FineSplatBudget::training_max_resolution).by_position());

std::unexpected<Error> invalid_training_data_budget_error() {
  return damaged("Cannot calculate Splat budget from invalid training data");
}

Result<uint32_t> splat_budget_formula(uint64_t effective_pixels, uint64_t tracked_points,
                                      uint64_t observations, double coefficient) {
  if (!std::isfinite(coefficient) || coefficient <= 0 || effective_pixels == 0 ||
      tracked_points == 0 || tracked_points > observations)
    return invalid_training_data_budget_error();
  const double pixels = static_cast<double>(effective_pixels) * 156027.665334456;
  const double splats = std::round(
      coefficient * std::sqrt(static_cast<double>(tracked_points) * pixels / observations));
  if (!(splats >= 1 && splats <= std::numeric_limits<uint32_t>::max()))
    return invalid_training_data_budget_error();
  return static_cast<uint32_t>(splats);
}

double splat_budget_coefficient(Quality tier) { return tier_limits(tier).splat_coefficient; }

Result<uint32_t> compute_splat_budget_for_mode(const FineSplatBudget& saved, uint64_t sparse_points,
                                               Quality tier, uint32_t training_max_resolution) {
  const bool right_form =
      tier == Quality::kHigh
          ? saved.version == 1 && !saved.quality && !saved.training_max_resolution
          : saved.version == 2 && saved.quality == tier && training_max_resolution != 0 &&
                saved.training_max_resolution == training_max_resolution;
  if (!right_form || saved.coefficient != splat_budget_coefficient(tier) ||
      saved.sparse_points != sparse_points || saved.sparse_points < saved.tracked_points ||
      saved.registered_images == 0)
    return invalid_training_data_budget_error();
  const uint32_t splats = TRY(splat_budget_formula(saved.effective_pixels, saved.tracked_points,
                                                   saved.observations, saved.coefficient));
  const double track_length = static_cast<double>(saved.observations) / saved.tracked_points;
  const double tolerance = std::max(std::abs(saved.mean_track_length), 1.0) * 1e-12;
  if (!(std::abs(saved.mean_track_length - track_length) <= tolerance) ||
      splats != saved.requested_max_splats)
    return invalid_training_data_budget_error();
  return splats;
}

}  // namespace torvane::presets
