#include "media/video/frame_map.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "json/json.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

constexpr size_t kMostRanges = 64;

struct FrameExtractionMap {
  uint32_t version = 1;
  uint64_t planned_count = 0;
  uint64_t unique_planned_count = 0;
  std::vector<PlannedFrame> planned_frames;
  std::vector<FrameStatisticsRecord> emitted_frames;
  std::optional<std::vector<FrameStatisticsRecord>> emitted_masks;
  uint64_t output_frame_count = 0;
  uint64_t output_mask_count = 0;
  std::optional<uint64_t> drop_frames;
  std::vector<uint64_t> missing_source_indices;
  std::vector<uint64_t> unexpected_source_indices;
  bool mapping_valid = false;
  std::optional<std::string> error;
  static const json::Type& json();
};
JSON_RECORD(FrameExtractionMap, required("version", &FrameExtractionMap::version),
            required("plannedCount", &FrameExtractionMap::planned_count),
            required("uniquePlannedCount", &FrameExtractionMap::unique_planned_count),
            required("plannedFrames", &FrameExtractionMap::planned_frames),
            required("emittedFrames", &FrameExtractionMap::emitted_frames),
            optional("emittedMasks", &FrameExtractionMap::emitted_masks),
            required("outputFrameCount", &FrameExtractionMap::output_frame_count),
            required("outputMaskCount", &FrameExtractionMap::output_mask_count),
            optional("dropFrames", &FrameExtractionMap::drop_frames),
            required("missingSourceIndices", &FrameExtractionMap::missing_source_indices),
            required("unexpectedSourceIndices", &FrameExtractionMap::unexpected_source_indices),
            required("mappingValid", &FrameExtractionMap::mapping_valid),
            optional("error", &FrameExtractionMap::error));

template <class Records>
std::set<uint64_t> source_indices(const Records& records) {
  std::set<uint64_t> indices;
  for (const auto& record : records) indices.insert(record.source_frame_index);
  return indices;
}

std::vector<uint64_t> difference(const std::set<uint64_t>& a, const std::set<uint64_t>& b) {
  std::vector<uint64_t> result;
  std::ranges::set_difference(a, b, std::back_inserter(result));
  return result;
}

}  // namespace

FrameMappingCheck evaluate_frame_mapping(const ExtractionOutcome& outcome) {
  const std::set<uint64_t> planned = source_indices(outcome.planned);
  const std::set<uint64_t> emitted = source_indices(outcome.frames);
  FrameMappingCheck check{.missing = difference(planned, emitted),
                          .unexpected = difference(emitted, planned),
                          .sequence_valid = true,
                          .emitted_unique = emitted.size() == outcome.frames.size()};
  for (size_t i = 0; i < outcome.frames.size(); ++i)
    check.sequence_valid &= outcome.frames[i].output_sequence == i;
  check.alpha_mapping_valid =
      outcome.alpha ? outcome.masks == outcome.frames : !outcome.masks || outcome.masks->empty();

  const size_t count = outcome.planned.size();
  check.mapping_valid = check.sequence_valid && check.emitted_unique && check.alpha_mapping_valid &&
                        check.missing.empty() && check.unexpected.empty() &&
                        outcome.frames.size() == count && outcome.image_count == count &&
                        (!outcome.alpha || outcome.mask_count == count);
  return check;
}

std::string frame_mapping_summary(const ExtractionOutcome& outcome,
                                  const FrameMappingCheck& check) {
  return fmt::format(
      "FFmpeg exact frame mapping: planned={}, unique={}, emitted={}, images={}, masks={}, "
      "drop_frames={}, sequence_valid={}, emitted_unique={}, alpha_mapping_valid={}, missing={}, "
      "unexpected={}",
      outcome.planned.size(), source_indices(outcome.planned).size(), outcome.frames.size(),
      outcome.image_count, outcome.mask_count,
      outcome.drop_frames ? std::to_string(*outcome.drop_frames) : "unknown", check.sequence_valid,
      check.emitted_unique, check.alpha_mapping_valid, format_index_ranges(check.missing),
      format_index_ranges(check.unexpected));
}

std::string format_index_ranges(const std::vector<uint64_t>& ascending) {
  if (ascending.empty()) return "none";
  std::string text;
  size_t ranges = 0;
  for (size_t begin = 0, end; begin < ascending.size(); begin = end, ++ranges) {
    for (end = begin + 1; end < ascending.size() && ascending[end] == ascending[end - 1] + 1;)
      ++end;
    if (ranges >= kMostRanges) continue;
    if (ranges > 0) text += ',';
    text += std::to_string(ascending[begin]);
    if (end - begin > 1) text += '-' + std::to_string(ascending[end - 1]);
  }
  if (ranges > kMostRanges) text += fmt::format(",...(+{} ranges)", ranges - kMostRanges);
  return text;
}

void write_frame_extraction_map(const Path& path, const ExtractionOutcome& outcome,
                                const FrameMappingCheck& check,
                                const std::optional<std::string>& error) {
  const auto text = json::pretty_text(
      FrameExtractionMap{.planned_count = outcome.planned.size(),
                         .unique_planned_count = source_indices(outcome.planned).size(),
                         .planned_frames = outcome.planned,
                         .emitted_frames = outcome.frames,
                         .emitted_masks = outcome.masks,
                         .output_frame_count = outcome.image_count,
                         .output_mask_count = outcome.mask_count,
                         .drop_frames = outcome.drop_frames,
                         .missing_source_indices = check.missing,
                         .unexpected_source_indices = check.unexpected,
                         .mapping_valid = check.mapping_valid,
                         .error = error});
  if (text && platform::remove_file(path)) (void)platform::write_new_file(path, *text);
}

}  // namespace torvane::media
