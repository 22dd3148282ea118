// Proof that the pictures written are the frames planned, kept beside them as
// frame-extraction-map.json.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/frame_plan.h"
#include "media/video/frame_statistics.h"

namespace torvane::media {

// What an extraction planned and what came out.
struct ExtractionOutcome {
  std::vector<PlannedFrame> planned;  // in the order of the video
  bool alpha = false;
  std::vector<FrameStatisticsRecord> frames;
  std::optional<std::vector<FrameStatisticsRecord>> masks;
  uint64_t image_count = 0;
  uint64_t mask_count = 0;
  std::optional<uint64_t> drop_frames;
};

struct FrameMappingCheck {
  std::vector<uint64_t> missing;     // planned, not written
  std::vector<uint64_t> unexpected;  // written, not planned
  bool sequence_valid = false;
  bool emitted_unique = false;
  bool alpha_mapping_valid = false;
  bool mapping_valid = false;  // all of it
};

FrameMappingCheck evaluate_frame_mapping(const ExtractionOutcome& outcome);
// The outcome in one line, for the log and for the user.
std::string frame_mapping_summary(const ExtractionOutcome& outcome, const FrameMappingCheck& check);
// "1-3,7"; at most 64 ranges are written out.
std::string format_index_ranges(const std::vector<uint64_t>& ascending);

// Writes the map, with the error when there is one. It is evidence and no result, so a failure to
// write it is ignored.
void write_frame_extraction_map(const Path& path, const ExtractionOutcome& outcome,
                                const FrameMappingCheck& check,
                                const std::optional<std::string>& error);

}  // namespace torvane::media
