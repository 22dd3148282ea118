// How many of its images a reconstruction has found a place for.
#pragma once

#include <cstdint>

#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

struct SparseRegistration {
  uint64_t expected_images = 0;
  uint64_t registered_images = 0;
  uint64_t points3d = 0;
  double ratio = 0;  // of registered to expected images
  // Less than the configuration wants; the result carries a warning.
  bool below_minimum = false;
};

// Reads only the counts of a binary model. One without images or points fails.
Result<SparseRegistration> check_sparse_registration(const Path& model, uint64_t expected_images);
// The same for the pictures in a folder.
Result<SparseRegistration> validate_sparse_model_for_images(const Path& model, const Path& images);

}  // namespace torvane::reconstruction
