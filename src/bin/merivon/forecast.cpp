#include "bin/merivon/forecast.h"

#include "bin/merivon/generation_view.h"
#include "pipeline/estimates/materials_estimate.h"

namespace torvane::merivon {

std::string forecast(const Captures& captures, uint64_t project_pictures,
                     const process::TrainerGpuDevice& card) {
  const auto estimate =
      pipeline::estimate_materials_generation_time(captures.materials.items, captures.analyses,
                                                   captures.quality, card, project_pictures)
          .value_or(pipeline::RuntimeEstimate());
  const std::string time =
      fmt::format("about {} ({} to {})", shown_duration(estimate.estimated_ms),
                  shown_duration(estimate.lower_bound_ms), shown_duration(estimate.upper_bound_ms));
  if (!pipeline::is_processor(card)) return fmt::format("This takes {}, on {}.", time, card.name);
  return fmt::format(
      "There is no graphics card, so the processor trains: this takes {} if it has as much other "
      "work as now.",
      time);
}

}  // namespace torvane::merivon
