// Finds the splats of a trained model that are almost certainly floaters or background debris:
// nearly invisible ones, huge ones, and clusters away from the main body. The model is not changed;
// the result is a deletion bitmap (deletion_bitmap.h).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "base/enumerations.h"
#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

struct CleanupSample {
  float x, y, z;
  float opacity;  // 0 to 1
  float scale;    // of the longest axis
};

struct CleanupMask {
  std::string bitmap;
  uint64_t deleted_count = 0;
  uint64_t splat_count = 0;
};

Result<std::vector<CleanupSample>> read_cleanup_samples(const Path& model,
                                                        const CancelToken& cancel = {});

// A stronger clean-up deletes all that a weaker one does. A cancel is heard within a fraction of a
// second, however large the model is.
Result<CleanupMask> clean_up_gaussian_background(std::vector<CleanupSample> samples,
                                                 CleanupStrength strength,
                                                 const CancelToken& cancel = {});

Result<CleanupMask> run_background_cleanup(const Path& model, CleanupStrength strength,
                                           const CancelToken& cancel = {});

}  // namespace torvane::reconstruction
