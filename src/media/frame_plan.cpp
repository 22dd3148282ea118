#include "media/frame_plan.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "presets/current_config.h"

namespace torvane::media {
namespace {

using engines::VideoInfo;
using presets::AutomaticQualityConfig;
using presets::GenerationPolicy;

// Four days of video; a header that tells of more is damaged, and a list that long would not fit.
constexpr uint64_t kMostFrames = 10000000;

bool has_frames(const VideoInfo& video) {
  return video.total_frames > 0 && video.total_frames <= kMostFrames && std::isfinite(video.fps) &&
         video.fps > 0 && std::isfinite(video.duration) && video.duration > 0;
}

FramePlan plan_at_rate(const VideoInfo& video, Quality tier, double target_fps,
                       FrameChoice choice) {
  if (!has_frames(video)) return {};
  const auto config = presets::current_pipeline_config();
  const uint64_t total = video.total_frames;

  double share = std::clamp(target_fps / video.fps, 0.0, 1.0);
  uint64_t count = std::clamp<uint64_t>(to_count(std::round(total * share)), 1, total);
  const uint64_t least = std::min<uint64_t>(config->shared.minimum_frames, total);
  const bool raised = count < least;
  if (raised) {
    count = least;
    share = static_cast<double>(count) / total;
  }
  FramePlan plan = {.retention_ratio = static_cast<double>(count) / total,
                    .sampling_fps = video.fps * share,
                    .estimated_frames = count,
                    .minimum_frame_override_applied = raised};
  if (choice == FrameChoice::kAnyFrame) {
    plan.selected_frames = plan_uniform_frames(count, total, total, video.fps);
    plan.bridge_source_frames = total;
    plan.rescue_max_frames = count + std::min(count / 5, total - count);
    return plan;
  }

  const AutomaticQualityConfig& rates = config->qualities[tier].automatic_optimization_on;
  const double wanted = std::round(count * rates.rescue_max_fps / rates.initial_fps);
  const uint64_t candidates = std::min(to_count(wanted), total);
  plan.candidate_frames = plan_uniform_frames(candidates, candidates, total, video.fps);
  for (uint64_t i = 0; i < count; ++i)
    plan.selected_frames.push_back(plan.candidate_frames[i * candidates / count]);
  plan.rescue_max_frames = candidates;
  return plan;
}

FrameChoice choice_of(const GenerationPolicy& policy) {
  return policy.version >= 4 ? FrameChoice::kAnyFrame : FrameChoice::kCandidates;
}

bool allows_removal(const GenerationPolicy& policy) {
  return policy.version >= 5 && !policy.frame_sampling_ratio && !policy.frame_sampling_fps;
}

// How many frames a second may be removed from a video.
struct Removal {
  double least, most;
};
Removal removal_limits(const GenerationPolicy& policy, const VideoInfo& video) {
  if (policy.version == 5) return {0.1, std::max(video.fps - 0.1, 0.1)};
  if (!has_frames(video)) return {0, 0};
  const double minimum_frames = presets::current_pipeline_config()->shared.minimum_frames;
  const double kept = std::max(minimum_frames / video.duration, 1.0);
  return {0, std::max(video.fps - kept, 0.0)};
}

FramePlan plan_without(double removal_fps, const VideoInfo& video, Quality tier) {
  return plan_at_rate(video, tier, video.fps - removal_fps, FrameChoice::kAnyFrame);
}

}  // namespace

std::vector<PlannedFrame> plan_uniform_frames(uint64_t count, uint64_t candidates,
                                              uint64_t total_frames, double fps) {
  std::vector<PlannedFrame> frames(count);
  for (uint64_t i = 0; i < count; ++i) {
    const auto candidate = static_cast<uint64_t>(static_cast<__uint128_t>(i) * candidates / count);
    const double position = static_cast<double>(candidate) * total_frames / candidates;
    const uint64_t last = total_frames > 0 ? total_frames - 1 : 0;
    const uint64_t index = std::min(to_count(position), last);
    frames[i] = {.source_frame_index = index, .timestamp_seconds = fps > 0 ? index / fps : 0};
  }
  return frames;
}

FramePlan plan_video_frames(const VideoInfo& video, Quality tier, FrameChoice choice) {
  const auto config = presets::current_pipeline_config();
  return plan_at_rate(video, tier, config->qualities[tier].automatic_optimization_on.initial_fps,
                      choice);
}

FramePlan plan_automatic_video_frames(const GenerationPolicy& policy, const VideoInfo& video,
                                      Quality tier) {
  const FrameChoice choice = choice_of(policy);
  if (policy.frame_sampling_fps)
    return plan_at_rate(video, tier, *policy.frame_sampling_fps, choice);
  if (policy.frame_sampling_ratio)
    return plan_at_rate(video, tier, video.fps * *policy.frame_sampling_ratio, choice);
  return plan_video_frames(video, tier, choice);
}

Result<FramePlan> validate_frame_sampling_options(const GenerationPolicy& policy,
                                                  std::optional<double> removal_fps,
                                                  const VideoInfo& video, Quality tier) {
  FramePlan plan;
  if (!removal_fps || policy.version < 5) {
    plan = plan_automatic_video_frames(policy, video, tier);
  } else {
    if (!allows_removal(policy))
      return fail("Per-material removal FPS conflicts with the legacy sampling setting");
    const auto [least, most] = removal_limits(policy, video);
    const bool valid = std::isfinite(*removal_fps) && *removal_fps > 0 && *removal_fps >= least &&
                       *removal_fps <= most;
    if (!valid) return fail("Invalid frame removal FPS");
    plan = plan_without(*removal_fps, video, tier);
  }
  if (choice_of(policy) == FrameChoice::kAnyFrame) plan.selected_frames.clear();
  return plan;
}

std::optional<FrameSamplingRange> frame_sampling_range(const GenerationPolicy& policy,
                                                       const VideoInfo& video, Quality tier) {
  if (!allows_removal(policy) || !has_frames(video)) return std::nullopt;
  const auto [least, most] = removal_limits(policy, video);
  const auto figures = [&](double removal_fps) {
    FramePlan plan = plan_without(removal_fps, video, tier);
    plan.selected_frames.clear();
    return plan;
  };
  return FrameSamplingRange{.minimum_target_fps = std::max(video.fps - most, 0.0),
                            .maximum_target_fps = std::max(video.fps - least, 0.0),
                            .minimum = figures(most),
                            .maximum = figures(least)};
}

FramePlan plan_ratio_video_frames(const VideoInfo& video, double ratio) {
  if (!has_frames(video)) return {};
  return {.retention_ratio = ratio,
          .sampling_fps = video.fps * ratio,
          .estimated_frames = to_count(std::round(video.total_frames * ratio))};
}

FramePlan plan_image_set(uint64_t image_count) {
  return {.retention_ratio = 1, .estimated_frames = image_count, .rescue_max_frames = image_count};
}

PlannerFramePlanMetrics compute_frame_plan_metrics(Quality tier, const VideoInfo& video,
                                                   const FramePlan& plan, bool rate_replaced) {
  const auto config = presets::current_pipeline_config();
  const AutomaticQualityConfig& rates = config->qualities[tier].automatic_optimization_on;
  const uint64_t pool = plan.bridge_source_frames.value_or(plan.candidate_frames.size());
  const uint64_t selected =
      plan.selected_frames.empty() ? plan.estimated_frames : plan.selected_frames.size();
  const double seconds = std::max(video.duration, 0.001);

  PlannerFramePlanMetrics metrics = {
      .source_width = video.width,
      .source_height = video.height,
      .source_item_count = video.total_frames,
      .effective_target_fps = selected / seconds,
      .initial_selected_count = selected,
      .candidate_count = pool,
      .minimum_frame_override_applied = plan.minimum_frame_override_applied,
      .minimum_frame_target_unreachable = video.total_frames < config->shared.minimum_frames};
  if (!rate_replaced) {
    metrics.configured_target_fps = rates.initial_fps;
    if (!plan.candidate_frames.empty()) metrics.configured_candidate_fps = rates.rescue_max_fps;
  }
  if (pool > 0) metrics.effective_candidate_fps = pool / seconds;
  return metrics;
}

PlannerFramePlanMetrics compute_frame_plan_metrics(const ImageSequenceInfo& images) {
  return {.source_width = images.width,
          .source_height = images.height,
          .source_item_count = images.image_count,
          .initial_selected_count = images.image_count,
          .candidate_count = images.image_count};
}

}  // namespace torvane::media
