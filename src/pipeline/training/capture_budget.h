// How many splats the trainer may grow for a capture: by what its sparse model saw and by the
// pixels that its training images really show.
#pragma once

#include "base/cancel_token.h"
#include "media/pictures/picture_header.h"
#include "presets/splat_budget.h"

namespace torvane::pipeline {

struct ModelCoverage {
  struct Image {
    std::string name;  // path below the folder of training images
    media::PictureSize camera_size;
  };
  std::vector<Image> images;  // all that are registered, each once
  uint64_t sparse_points = 0;
  uint64_t tracked_points = 0;  // points that some image sees
  uint64_t observations = 0;    // pairs of a point and an image that sees it
};

// Images and cameras that don't fit each other are invalid training data. The resolution is the
// longer edge in training; the tier `high` counts pixels at full size.
Result<presets::FineSplatBudget> compute_splat_budget(const ModelCoverage& model,
                                                      const Path& training_images, Quality tier,
                                                      uint32_t training_max_resolution,
                                                      const CancelToken& cancel = {});

}  // namespace torvane::pipeline
