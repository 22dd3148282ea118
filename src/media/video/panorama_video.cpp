#include "media/video/panorama_video.h"

#include "base/text.h"
#include "json/file.h"
#include "media/panorama_sizes.h"
#include "media/video/frame_times.h"
#include "platform/files.h"

namespace torvane::media {

Result<FrameSizePlan> plan_panorama_video(const Path& video, uint32_t width, Quality tier,
                                          const CancelToken& cancel,
                                          const platform::FileDigests& digests) {
  FrameSizePlan plan = plan_panorama_sizes(width, tier);
  TRY(check_panorama_plan(plan, 1));
  plan.source_sha256 = TRY(digests.of(video, cancel));
  return plan;
}

Result<std::vector<FrameOrigin>> panorama_frame_records(const FrameSizePlan& plan,
                                                        const std::string& batch_id,
                                                        const Path& video,
                                                        const std::vector<PlannedFrame>& frames,
                                                        const Path& frame_times,
                                                        const std::vector<std::string>& names) {
  if (names.size() != frames.size()) return fail("Missing source frame mapping");
  std::vector<FrameTime> times;
  if (platform::path_exists(frame_times))
    times = TRY(json::read_file<std::vector<FrameTime>>(frame_times));
  std::map<uint64_t, int64_t> pts;
  for (const FrameTime& time : times) pts[time.source_frame_index] = time.pts;

  std::vector<FrameOrigin> records;
  for (size_t i = 0; i < frames.size(); ++i) {
    FrameOrigin record{.prepared_name = names[i],
                       .batch_id = batch_id,
                       .source_name = to_utf8(video.filename().native()),
                       .source_sha256 = plan.source_sha256,
                       .source_index = frames[i].source_frame_index,
                       .timestamp_seconds = frames[i].timestamp_seconds};
    if (const auto exact = pts.find(record.source_index); exact != pts.end())
      record.pts = exact->second;
    records.push_back(std::move(record));
  }
  return records;
}

}  // namespace torvane::media
