#pragma once

#include "pipeline/run/run.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::pipeline {

// Pictures as a lens without distortion would have taken them, made by COLMAP in work/
// undistorted-training/images, and the model with the cameras that fit them. Transparent parts
// stay transparent.
struct UndistortedPictures {
  Path images;
  reconstruction::ColmapSparseModel model;
};
Result<UndistortedPictures> undistort_pictures(const Run& run,
                                               const reconstruction::ColmapSparseModel& model);

}  // namespace torvane::pipeline
