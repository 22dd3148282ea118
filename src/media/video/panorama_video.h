// Videos that are full 360° x 180° panoramas. prepare_video_frames() takes the frames out of them,
// in the size that is planned here.
#pragma once

#include "base/cancel_token.h"
#include "media/frame_plan.h"
#include "media/photos/panorama_records.h"
#include "platform/file_digest.h"

namespace torvane::media {

// `width` is that of the video as it is shown. Reads the video for its digest unless that is known.
Result<FrameSizePlan> plan_panorama_video(const Path& video, uint32_t width, Quality tier,
                                          const CancelToken& cancel,
                                          const platform::FileDigests& digests = {});

// What is remembered of the frames that were taken, also from ordinary videos. `names` are those of
// their working images, in the same order; `frame_times` is the file that was left beside the
// frames where exact times were read.
Result<std::vector<FrameOrigin>> panorama_frame_records(const FrameSizePlan& plan,
                                                        const std::string& batch_id,
                                                        const Path& video,
                                                        const std::vector<PlannedFrame>& frames,
                                                        const Path& frame_times,
                                                        const std::vector<std::string>& names);

}  // namespace torvane::media
