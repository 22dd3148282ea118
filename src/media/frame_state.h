// What became of a source's frame plan: which frames it was to give, and which it gave.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "media/frame_plan.h"

namespace torvane::media {

struct FrameState {
  double retention_ratio = 0;  // share of the source's frames that is taken
  double sampling_fps = 0;
  uint64_t estimated_frames = 0;
  std::optional<uint64_t> extracted_frames;
  std::optional<std::string> image_format;
  std::optional<uint64_t> mask_count;
  bool has_alpha = false;
  std::optional<uint32_t> colmap_input_version;
  uint64_t initial_extracted_frames = 0;  // before later additions
  std::vector<PlannedFrame> selected_frames;
  std::vector<PlannedFrame> candidate_frames;
  std::optional<uint64_t> bridge_source_frames;
  uint64_t rescue_max_frames = 0;
  bool minimum_frame_override_applied = false;

  bool operator==(const FrameState&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::media
