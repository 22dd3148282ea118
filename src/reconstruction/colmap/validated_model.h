// A sparse model that is safe to work with: all that it says about itself is true.
#pragma once

#include "base/paths.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::reconstruction {

// Ids and names are unique, every image has its camera, images and points name each other in both
// directions, and every pose and point is finite. Where a folder holds the model in binary and in
// text form, both must say the same. What fails in this is a colmap_data_mismatch_error(), with
// the reason in the log; damaged cameras fail with their reader's own message.
Result<ColmapSparseModel> load_validated_sparse_model(const Path& folder);

// Positions of observations are the undistorter's to compute, which can fail for single ones: here
// a model where one that shows a point has none is a colmap_data_mismatch_error().
Result<> check_linked_observations_finite(const ColmapSparseModel& undistorted);

// Equal but for the order of the lists and the last digits of numbers.
bool sparse_models_equivalent(const ColmapSparseModel& a, const ColmapSparseModel& b);

// Within 1e-9, relative for numbers above 1. NaN is close to nothing.
bool is_approximately_equal(double a, double b);

}  // namespace torvane::reconstruction
