// Which frames of a source a run works with.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "json/type.h"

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

}  // namespace torvane::media
