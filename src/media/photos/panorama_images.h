// Photos that are full 360° x 180° panoramas, and the working images that are made of them:
// upright, in the size that the tier plans, with a mask each.
#pragma once

#include "media/image_sequence_info.h"
#include "media/photos/panorama_records.h"
#include "media/working_images.h"
#include "process/run_context.h"

namespace torvane::media {

// The sizes alone, for panoramas of this width. The tier `high` can keep all of it.
PanoramaCheckpoint plan_panorama_sizes(uint32_t width, Quality tier, bool use_source_resolution);

// Which photo becomes which working image, and in which size. Reads only headers, and each file
// once for its digest.
Result<PanoramaCheckpoint> prepare_panorama_image_folder(const Path& folder, Quality tier,
                                                         bool use_source_resolution,
                                                         const CancelToken& cancel);

// The same when the photos are panoramas by what the user has said or, failing that, by their
// metadata; nothing when they are ordinary ones.
Result<std::optional<PanoramaCheckpoint>> panorama_folder_job(const Path& folder,
                                                              VideoProjection choice, Quality tier,
                                                              bool use_source_resolution,
                                                              const CancelToken& cancel);

struct PreparedPanoramas {
  ImageSequenceInfo source;
  uint64_t image_count = 0;
  uint64_t mask_count = 0;  // 0 when nothing is transparent; the masks are there all the same
  bool has_alpha = false;
};

// Makes the working images of a checkpoint, in place of all that stands in the target's folders.
// Photos with another name or content fail as material_changed_error(), those of another number,
// size or orientation as unsupported_panorama_folder_error(). The target has the usual prefix and
// no preparation policy: COLMAP's images are the frames themselves.
Result<PreparedPanoramas> replay_panorama_checkpoint(const Path& folder,
                                                     const PanoramaCheckpoint& checkpoint,
                                                     const WorkingImages& target,
                                                     process::RunContext& run);

}  // namespace torvane::media
