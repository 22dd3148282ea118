#include "pipeline/estimates/time_estimate.h"

#include "base/numbers.h"
#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(RuntimeEstimate, required("estimatedMs", &RuntimeEstimate::estimated_ms),
            required("lowerBoundMs", &RuntimeEstimate::lower_bound_ms),
            required("upperBoundMs", &RuntimeEstimate::upper_bound_ms),
            required("confidence", &RuntimeEstimate::confidence),
            required("sampleCount", &RuntimeEstimate::sample_count),
            required("basis", &RuntimeEstimate::basis),
            sparse("warning", &RuntimeEstimate::warning));

namespace {

using Runs = std::vector<FinishedRun>;

ProjectInputType input_type(bool from_images) {
  return from_images ? ProjectInputType::kImages : ProjectInputType::kVideo;
}

Runs filtered(const Runs& runs, const auto& test) {
  Runs found;
  std::ranges::copy_if(runs, std::back_inserter(found), test);
  return found;
}

// How much longer than the baseline it took.
double slowness(const FinishedRun& run, const std::optional<presets::ProcessorWork>& processor) {
  std::optional<presets::ResolvedBrushTrainingPreset> preset;
  if (run.profile) preset = presets::brush_profile_preset(*run.profile, {}, {});
  const uint64_t baseline =
      presets::estimate_generation_millis(run.frame_count, run.quality, input_type(run.from_images),
                                          run.working_width, preset, processor, run.work);
  return std::clamp(static_cast<double>(run.duration_ms) / std::max<uint64_t>(baseline, 1), 0.15,
                    5.0);
}

double median_slowness(const Runs& runs, const std::optional<presets::ProcessorWork>& processor) {
  if (runs.empty()) return 1;
  std::vector<double> values;
  for (const FinishedRun& run : runs) values.push_back(slowness(run, processor));
  std::ranges::sort(values);
  return (values[(values.size() - 1) / 2] + values[values.size() / 2]) / 2;
}

struct Samples {
  Runs runs;
  std::string_view label;
  bool calibrated = true;  // runs with another trainer or planner say less
};

Samples choose_samples(const PlannedRun& planned, const Runs& history) {
  const Runs usable = filtered(history, [&](const FinishedRun& run) {
    return run.duration_ms >= 10000 && run.frame_count > 0 &&
           run.from_images == planned.from_images;
  });
  Runs tier =
      filtered(usable, [&](const FinishedRun& run) { return run.quality == planned.quality; });
  bool calibrated = true;
  if (planned.preset) {
    tier = filtered(tier,
                    [&](const FinishedRun& run) { return run.profile == planned.preset->profile; });
    Runs same_planner = filtered(tier, [&](const FinishedRun& run) {
      return run.calibration_key == planned.calibration_key;
    });
    calibrated = !same_planner.empty();
    if (calibrated) tier = std::move(same_planner);
  }
  Runs similar = filtered(tier, [&](const FinishedRun& run) {
    const auto [fewer, more] =
        std::minmax({run.frame_count, std::max<uint64_t>(planned.frame_count, 1)});
    return static_cast<double>(more) / fewer <= 1.25;
  });
  if (!similar.empty()) return {std::move(similar), "同档位、相近帧数", calibrated};
  if (!tier.empty()) return {std::move(tier), "同档位", calibrated};
  return {usable, "跨档位", calibrated};
}

std::string basis(const PlannedRun& run, const Samples& samples) {
  const std::string input = run.video_frames ? fmt::format("根据输入 {} 总帧、预计处理 {} 帧",
                                                           *run.video_frames, run.frame_count)
                                             : fmt::format("根据 {} 张输入图片", run.frame_count);
  if (samples.runs.empty()) return input + "和质量档位估算；完成任务后会自动校准";
  return fmt::format("{}、质量档位和本机 {} 个{}任务校准", input, samples.runs.size(),
                     run.from_images ? "历史" : samples.label);
}

}  // namespace

RuntimeEstimate estimate_generation_time(const PlannedRun& run, const Runs& history) {
  const Samples samples = choose_samples(run, history);
  const uint64_t baseline =
      presets::estimate_generation_millis(run.frame_count, run.quality, input_type(run.from_images),
                                          run.working_width, run.preset, run.processor, run.work);
  const double slowness = median_slowness(samples.runs, run.processor);
  const double estimate = std::max(std::round(static_cast<double>(baseline) * slowness), 1000.0);

  using enum EstimateConfidence;
  constexpr struct {
    size_t from_samples;
    double lower, upper;
    EstimateConfidence confidence;
  } kBounds[] = {
      {6, 0.82, 1.22, kHigh}, {3, 0.72, 1.38, kMedium}, {1, 0.6, 1.6, kLow}, {0, 0.55, 1.75, kLow}};
  const auto& bounds = *std::ranges::find_if(
      kBounds, [&](const auto& row) { return samples.runs.size() >= row.from_samples; });
  return {.estimated_ms = to_count(estimate),
          .lower_bound_ms = to_count(std::round(bounds.lower * estimate)),
          .upper_bound_ms = to_count(std::round(bounds.upper * estimate)),
          .confidence = samples.calibrated ? bounds.confidence : kLow,
          .sample_count = samples.runs.size(),
          .basis = basis(run, samples),
          .steps = presets::estimate_step_times(run.frame_count, run.quality,
                                                input_type(run.from_images), run.working_width,
                                                run.preset, run.processor, run.work) *
                   slowness};
}

}  // namespace torvane::pipeline
