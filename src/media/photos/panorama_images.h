// Photos that are full 360° x 180° panoramas, and the working images that are made of them:
// upright, in the size that the tier plans, with a mask each.
#pragma once

#include "media/photos/image_sequence.h"
#include "media/photos/panorama_records.h"
#include "media/working_images.h"
#include "platform/file_digest.h"
#include "process/run_context.h"

namespace torvane::media {

// Which photo becomes which working image, and in which size. Reads only headers, and each file
// whose digest isn't known.
Result<FrameSizePlan> plan_panorama_images(const ImageSequence& photos, Quality tier,
                                           const CancelToken& cancel,
                                           const platform::FileDigests& digests = {});

struct PreparedPanoramas {
  uint64_t image_count = 0;
  uint64_t mask_count = 0;  // 0 when nothing is transparent; the masks are there all the same
};

// Makes the working images of a plan, in place of all that stands in the target's folders. Photos
// with another name or content fail as material_changed_error(), those of another number, size or
// orientation as unsupported_panorama_folder_error(). The target has the usual prefix and no
// preparation policy: COLMAP's images are the frames themselves.
Result<PreparedPanoramas> prepare_panorama_images(const ImageSequence& photos,
                                                  const FrameSizePlan& plan,
                                                  const WorkingImages& target,
                                                  process::RunContext& run);

// What is remembered of them. `names` are those of the working images, in the plan's order.
Result<std::vector<FrameOrigin>> panorama_image_records(const FrameSizePlan& plan,
                                                        const std::string& batch_id,
                                                        const std::vector<std::string>& names);

// The plan for all photos of a folder, which must stay as it is meanwhile.
Result<FrameSizePlan> prepare_panorama_image_folder(const Path& folder, Quality tier,
                                                    const CancelToken& cancel);

}  // namespace torvane::media
