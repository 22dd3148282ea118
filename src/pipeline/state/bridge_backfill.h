// Frames that were added where the first reconstruction of a video had gaps.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enum_names.h"
#include "json/type.h"

namespace torvane::pipeline {

struct BridgeBackfillSelection {
  uint64_t gap_start_frame_index = 0;
  uint64_t gap_end_frame_index = 0;
  uint64_t selected_frame_index = 0;
  bool edge_extension = false;  // before the first or after the last registered frame

  bool operator==(const BridgeBackfillSelection&) const = default;
  static const json::Type& json();
};

// Frame indices count the frames of the video.
struct BridgeBackfillPlan {
  uint64_t initial_registered_images = 0;
  uint64_t initial_input_images = 0;
  double initial_registration_ratio = 0;
  uint64_t available_budget = 0;  // how many frames may be added
  std::vector<uint64_t> selected_frame_indices;
  uint64_t internal_gap_count = 0;
  uint64_t internal_bridge_count = 0;
  uint64_t edge_extension_count = 0;
  std::vector<BridgeBackfillSelection> selection_trace;  // one for each selected frame

  bool operator==(const BridgeBackfillPlan&) const = default;
  static const json::Type& json();
};

enum class BridgeBackfillStatus {
  kNotEvaluated,
  kNotNeeded,
  kNoBudget,
  kRunning,
  kCompleted,
  kFailedRolledBack,
};
ENUM_NAMES(BridgeBackfillStatus, "notEvaluated", "notNeeded", "noBudget", "running", "completed",
           "failedRolledBack");

struct BridgeBackfillCheckpoint {
  BridgeBackfillStatus status = BridgeBackfillStatus::kNotEvaluated;
  std::optional<BridgeBackfillPlan> plan;
  std::optional<std::string> initial_model;
  std::optional<std::string> selected_model;
  std::optional<uint64_t> final_registered_images;
  std::optional<uint64_t> final_points3d;
  std::optional<uint64_t> duration_ms;
  // Sources whose video couldn't be found when it was to give frames. The user was asked for it.
  std::vector<std::string> missing_videos;

  bool operator==(const BridgeBackfillCheckpoint&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
