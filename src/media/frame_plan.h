// Which frames of a source a run works with.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/enumerations.h"
#include "base/result.h"
#include "engines/video_info.h"
#include "media/image_sequence_info.h"
#include "presets/generation_policy.h"

namespace torvane::media {

struct PlannedFrame {
  uint64_t source_frame_index = 0;  // in decoding order, from 0
  double timestamp_seconds = 0;

  bool operator==(const PlannedFrame&) const = default;
  static const json::Type& json();
};

// Written without its lists of frames.
struct FramePlan {
  double retention_ratio = 0;  // share of the source's frames that is taken
  double sampling_fps = 0;
  uint64_t estimated_frames = 0;
  std::vector<PlannedFrame> selected_frames;
  std::vector<PlannedFrame> candidate_frames;
  uint64_t rescue_max_frames = 0;  // most frames the source may reach with later additions
  // The source's frame count, when any of them may be added later.
  std::optional<uint64_t> bridge_source_frames;
  bool minimum_frame_override_applied = false;

  bool operator==(const FramePlan&) const = default;
  static const json::Type& json();
};

// What the planner did with a source, for telemetry.
struct PlannerFramePlanMetrics {
  uint64_t source_width = 0;
  uint64_t source_height = 0;
  uint64_t source_item_count = 0;  // frames or images
  std::optional<double> configured_target_fps;
  std::optional<double> configured_candidate_fps;
  std::optional<double> effective_target_fps;
  std::optional<double> effective_candidate_fps;
  uint64_t initial_selected_count = 0;
  uint64_t candidate_count = 0;
  bool minimum_frame_override_applied = false;
  bool minimum_frame_target_unreachable = false;

  bool operator==(const PlannerFramePlanMetrics&) const = default;
  static const json::Type& json();
};

// Between which plans the user may choose by removing frames.
struct FrameSamplingRange {
  double minimum_target_fps = 0;
  double maximum_target_fps = 0;
  FramePlan minimum;
  FramePlan maximum;

  bool operator==(const FrameSamplingRange&) const = default;
  static const json::Type& json();
};

// The frames that lie evenly over a video of `total_frames`: `count` out of `candidates` places.
// Frame i of n, without times, is plan_uniform_frames(count, n, n, 0). The count is at least 1.
std::vector<PlannedFrame> plan_uniform_frames(uint64_t count, uint64_t candidates,
                                              uint64_t total_frames, double fps);

// The operations below go by the configuration in force. A video without frames, frame rate or
// duration has the empty plan.

enum class FrameChoice {
  kCandidates,  // frames are taken from a list of candidates
  kAnyFrame,    // every frame of the video may be added later; its exact times are read
};
FramePlan plan_video_frames(const engines::VideoInfo& video, Quality tier, FrameChoice choice);

// What the policy says of the frame rate replaces the tier's.
FramePlan plan_automatic_video_frames(const presets::GenerationPolicy& policy,
                                      const engines::VideoInfo& video, Quality tier);

// Plans a video from which the user removes so many frames a second. Fails when that is
// out of range or contradicts the policy. From policy version 4 on the selected frames are left
// empty: the frame count is an estimate until the frames' times are read.
Result<FramePlan> validate_frame_sampling_options(const presets::GenerationPolicy& policy,
                                                  std::optional<double> removal_fps,
                                                  const engines::VideoInfo& video, Quality tier);

// Nothing where frames can't be removed.
std::optional<FrameSamplingRange> frame_sampling_range(const presets::GenerationPolicy& policy,
                                                       const engines::VideoInfo& video,
                                                       Quality tier);

// For automatic optimisation off: this share of the frames.
FramePlan plan_ratio_video_frames(const engines::VideoInfo& video, double ratio);

// Every image.
FramePlan plan_image_set(uint64_t image_count);

// `rate_replaced`: the policy or the user's removal of frames, not the tier, gave the frame rate.
PlannerFramePlanMetrics compute_frame_plan_metrics(Quality tier, const engines::VideoInfo& video,
                                                   const FramePlan& plan, bool rate_replaced);
PlannerFramePlanMetrics compute_frame_plan_metrics(const ImageSequenceInfo& images);

}  // namespace torvane::media
