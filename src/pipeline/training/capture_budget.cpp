#include "pipeline/training/capture_budget.h"

#include "base/threads.h"
#include "media/pictures/visible_pixels.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

using presets::FineSplatBudget;
using presets::invalid_training_data_budget_error;

Result<uint64_t> count_pixels(const ModelCoverage::Image& image, const Path& folder,
                              std::optional<uint32_t> longer_edge, const CancelToken& cancel) {
  const auto file = reconstruction::resolve_contained_file(folder, image.name);
  if (!file && !file.error().io_kind()) return invalid_training_data_budget_error();
  const auto pixels = TRY(media::count_visible_pixels(TRY(file), longer_edge, cancel));
  if (pixels.stored_size != image.camera_size) return invalid_training_data_budget_error();
  return pixels.count;
}

}  // namespace

Result<FineSplatBudget> compute_splat_budget(const ModelCoverage& model,
                                             const Path& training_images, Quality tier,
                                             uint32_t training_max_resolution,
                                             const CancelToken& cancel) {
  const bool full_size = tier == Quality::kHigh;
  if (model.images.empty() || model.sparse_points == 0 ||
      (!full_size && training_max_resolution == 0))
    return invalid_training_data_budget_error();

  FineSplatBudget budget = {.version = 1,
                            .coefficient = presets::splat_budget_coefficient(tier),
                            .registered_images = model.images.size(),
                            .sparse_points = model.sparse_points,
                            .tracked_points = model.tracked_points,
                            .observations = model.observations};
  if (!full_size) {
    budget.version = 2;
    budget.quality = tier;
    budget.training_max_resolution = training_max_resolution;
  }

  std::vector<uint64_t> pixels(model.images.size());
  TRY(parallel_for(pixels.size(), cancel, [&](size_t i) -> Result<> {
    pixels[i] =
        TRY(count_pixels(model.images[i], training_images, budget.training_max_resolution, cancel));
    return {};
  }));
  for (uint64_t count : pixels)
    if (__builtin_add_overflow(budget.effective_pixels, count, &budget.effective_pixels))
      return invalid_training_data_budget_error();

  budget.requested_max_splats = TRY(presets::splat_budget_formula(
      budget.effective_pixels, model.tracked_points, model.observations, budget.coefficient));
  budget.mean_track_length = static_cast<double>(model.observations) / model.tracked_points;
  return budget;
}

}  // namespace torvane::pipeline
