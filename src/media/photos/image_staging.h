// Photos become the working images of a run.
#pragma once

#include <functional>

#include "media/photos/image_sequence.h"
#include "media/working_images.h"
#include "process/run_context.h"

namespace torvane::media {

// COLMAP makes do with a photo that can't be read to its end, but the trainer, hours later,
// doesn't. Where many others remain such photos are left out, and the run is told of them.
// Otherwise it fails and names the first.
Result<> leave_out_damaged_photos(ImageSequence& photos, const process::RunContext& run);

struct StagingProgress {
  enum class Phase { kLinking, kAlphaMasks, kOpaqueMasks, kVerifying };
  uint64_t done = 0;
  uint64_t total = 0;
  float fraction = 0;  // of the whole work
  Phase phase = Phase::kLinking;
};
using StagingObserver = std::function<void(const StagingProgress&)>;

// Numbers the pictures in their order and fills the three folders, making them where they are
// missing. Photos are given a second name where the file system allows it, unless the images are
// for the user; none is ever changed. Masks are made when a photo has transparent parts, then for
// all.
//
// Every file with one of the new names is replaced. Others that begin with the prefix have to be
// gone before, or the check at the end fails. The observer is called by one thread at a time, at
// most once for each per cent and phase.
Result<VerifiedImages> stage_image_sequence(const ImageSequence& sequence,
                                            const WorkingImages& target,
                                            const StagingObserver& observer = {},
                                            const CancelToken& cancel = {});

// Prepares photos, all or none: the pictures move to the target folders when all are there. Refuses
// folders that already hold pictures, and tells the run its progress, also whether they are added
// to a finished project.
Result<VerifiedImages> prepare_photos(const ImageSequence& sequence, const WorkingImages& target,
                                      const process::RunContext& run, bool added = false);

}  // namespace torvane::media
