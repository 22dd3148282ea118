#include "bin/merivon/forecast.h"

#include "bin/merivon/generation_view.h"
#include "media/video/video_frames.h"
#include "pipeline/state/time_estimate.h"
#include "platform/processors.h"

namespace torvane::merivon {
namespace {

// So the trainer for the processor describes it.
bool is_processor(const process::TrainerGpuDevice& card) { return card.driver == "cpu"; }

pipeline::PlannedRun planned_run(const Captures& captures, const process::TrainerGpuDevice& card) {
  pipeline::PlannedRun run{.quality = captures.quality};
  const std::optional<uint64_t> memory_mib = card.total_memory_mb;
  if (is_processor(card)) run.processor_threads = platform::free_threads();
  for (const pipeline::MaterialAnalysis& capture : captures.analyses) {
    const auto& images = capture.image_sequence;
    run.total_frames += images ? images->image_count : capture.video->total_frames;
    run.frame_count += images ? images->image_count : capture.plan->estimated_frames;
  }
  const pipeline::MaterialAnalysis& first = captures.analyses[0];
  run.from_images = captures.analyses.size() > 1 || !first.video;
  const media::PictureSize size =
      first.video ? media::display_size(*first.video)
                  : media::PictureSize{first.image_sequence->width, first.image_sequence->height};
  const presets::PlannerResolutionPlan plan = presets::select_initial_brush_profile(
      run.quality, memory_mib, size.width, size.height, first.video.has_value());
  run.working_width = plan.working_width;
  run.preset = presets::brush_preset_for_plan(run.quality, memory_mib, plan);
  run.calibration_key = plan.policy_version;
  return run;
}

}  // namespace

Forecast forecast(const Captures& captures, const process::TrainerGpuDevice& card) {
  // Without a history of this machine the estimate is a general one.
  auto history = pipeline::collect_runtime_history().value_or(std::vector<pipeline::FinishedRun>());
  std::erase_if(history, [&](const auto& run) { return run.device != card.name; });
  const pipeline::RuntimeEstimate estimate =
      pipeline::estimate_generation_time(planned_run(captures, card), history);
  const std::string time =
      fmt::format("about {} ({} to {})", shown_duration(estimate.estimated_ms),
                  shown_duration(estimate.lower_bound_ms), shown_duration(estimate.upper_bound_ms));
  if (!is_processor(card))
    return {estimate.estimated_ms, fmt::format("This takes {}, on {}.", time, card.name)};
  return {estimate.estimated_ms,
          fmt::format("There is no graphics card, so the processor trains: this takes {} if it has "
                      "as much other work as now.",
                      time)};
}

}  // namespace torvane::merivon
