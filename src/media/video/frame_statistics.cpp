#include "media/video/frame_statistics.h"

#include <limits>

#include "base/numbers.h"
#include "base/text.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

constexpr size_t kLongestLine = 256;
constexpr int64_t kNoPts = std::numeric_limits<int64_t>::max();

Result<FrameStatisticsRecord> parse_line(std::string_view line, size_t number, size_t sequence) {
  const auto refuse = [&](std::string_view problem) {
    return fail(fmt::format("frame statistics line {} {}", number, problem));
  };
  if (line.size() > kLongestLine) return refuse("exceeds the size limit");
  if (!is_utf8(line)) return refuse("is not UTF-8");
  const auto fields = words(line);
  if (fields.size() != 4) return refuse(fmt::format("has {} fields instead of 4", fields.size()));

  const auto output = parse_number<uint64_t>(fields[0]);
  if (!output) return refuse("has an invalid output sequence");
  if (*output != sequence) {
    return fail(
        fmt::format("frame statistics output sequence is not contiguous at line {}", number));
  }
  const auto source = parse_number<int64_t>(fields[1]);
  if (!source) return refuse("has an invalid source frame index");
  if (*source < 0) return refuse("does not identify a source frame");
  const auto pts = parse_number<int64_t>(fields[2]);
  if (!pts) return refuse("has an invalid input PTS");

  const size_t slash = std::min(fields[3].find('/'), fields[3].size());
  const auto numerator = parse_number<int64_t>(fields[3].substr(0, slash));
  const auto denominator =
      slash == fields[3].size() ? std::nullopt : parse_number<int64_t>(fields[3].substr(slash + 1));
  if (!numerator || !denominator) return refuse("has an invalid input time base");
  if (*denominator == 0) return refuse("has a zero time-base denominator");
  return FrameStatisticsRecord{.output_sequence = *output,
                               .source_frame_index = static_cast<uint64_t>(*source),
                               .input_pts = *pts == kNoPts ? std::nullopt : pts,
                               .input_time_base = fmt::format("{}/{}", *numerator, *denominator)};
}

}  // namespace

JSON_RECORD(FrameStatisticsRecord,
            required("outputSequence", &FrameStatisticsRecord::output_sequence),
            required("sourceFrameIndex", &FrameStatisticsRecord::source_frame_index),
            nullable("inputPts", &FrameStatisticsRecord::input_pts),
            required("inputTimeBase", &FrameStatisticsRecord::input_time_base));

Result<std::vector<FrameStatisticsRecord>> parse_frame_statistics(const Path& path,
                                                                  size_t planned_count) {
  const auto file = platform::File::open(path);
  if (!file) return fail("cannot open frame statistics: " + file.error().detail());
  // Enough for one record too many.
  const uint64_t most = (planned_count + 2) * (kLongestLine + 2);
  std::string text(std::min(most, TRY(file->status()).size), '\0');
  if (const auto read = file->read(text); !read)
    return fail("cannot read frame statistics: " + read.error().detail());
  std::vector<FrameStatisticsRecord> records;
  size_t number = 0;
  for (std::string_view line : lines(text)) {
    ++number;
    if (line.empty()) continue;
    if (records.size() > planned_count)
      return fail("frame statistics contain more records than the extraction plan");
    records.push_back(TRY(parse_line(line, number, records.size())));
  }
  return records;
}

std::optional<uint64_t> progress_value(std::string_view text, std::string_view key) {
  std::optional<uint64_t> last;
  for (std::string_view line : lines(text)) {
    line = trim(line);
    const size_t equals = line.find('=');
    if (equals == std::string_view::npos || line.substr(0, equals) != key) continue;
    if (const auto value = parse_number<uint64_t>(trim(line.substr(equals + 1)))) last = value;
  }
  return last;
}

}  // namespace torvane::media
