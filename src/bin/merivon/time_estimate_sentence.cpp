#include "bin/merivon/time_estimate_sentence.h"

#include "base/text.h"
#include "bin/merivon/generation_view.h"
#include "bin/merivon/reader.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "pipeline/estimates/captures_estimate.h"

namespace torvane::merivon {

std::string time_estimate_sentence(const Captures& captures, uint64_t project_pictures,
                                   const process::GpuSelection& selection,
                                   const process::GpuDeviceList& cards) {
  const process::TrainerGpuDevice& card = *engines::find_selected_gpu(selection, cards);
  const auto estimate =
      pipeline::estimate_materials_generation_time(captures.inputs.items, captures.analyses,
                                                   captures.quality, card, project_pictures)
          .value_or(pipeline::RuntimeEstimate());
  const std::string time =
      fmt::format("about {} ({} to {})", shown_duration(estimate.estimated_ms),
                  shown_duration(estimate.lower_bound_ms), shown_duration(estimate.upper_bound_ms));
  const std::string warning = estimate.warning.empty() ? "" : '\n' + for_reader(estimate.warning);
  if (!card.is_processor()) return fmt::format("This takes {}, on {}.{}", time, card.name, warning);
  std::string reason = join(cards.refused, "\n");
  if (!reason.empty()) reason += '\n';
  reason += cards.devices.size() == 1 && cards.refused.empty()
                ? "There is no graphics card, so the processor trains"
                : "The processor trains";
  return fmt::format("{}: this takes {} if it has as much other work as now.{}", reason, time,
                     warning);
}

}  // namespace torvane::merivon
