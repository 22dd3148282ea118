// ffmpeg's own account of the frames that it wrote.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "json/type.h"

namespace torvane::media {

// One written frame.
struct FrameStatisticsRecord {
  uint64_t output_sequence = 0;     // from 0 in the order of writing
  uint64_t source_frame_index = 0;  // in the video, from 0
  std::optional<int64_t> input_pts;
  std::string input_time_base;  // "1/25"

  bool operator==(const FrameStatisticsRecord&) const = default;
  static const json::Type& json();
};

// ffmpeg's option -stats_enc_pre_fmt for the lines that parse_frame_statistics reads.
inline constexpr const char* kFrameStatisticsFormat = "{n}\t{ni}\t{ptsi}\t{tbi}";

// Takes one record more than planned, so that a surplus shows, and no further ones.
Result<std::vector<FrameStatisticsRecord>> parse_frame_statistics(const Path& path,
                                                                  size_t planned_count);

// The last "key=number" in what ffmpeg's -progress option printed.
std::optional<uint64_t> progress_value(std::string_view text, std::string_view key);

}  // namespace torvane::media
