// Pictures that are added to a finished project must not move what is already there: the project's
// splat model stands in the same space.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::pipeline {

// A picture has the same place in two models, but for rounding. Translations above 1 may differ by
// a share of them.
bool has_same_pose(const reconstruction::ColmapImage& base,
                   const reconstruction::ColmapImage& image, double rotation_error = 1e-10,
                   double translation_error = 1e-8);

// All these pictures have the same pose and the same cameras in both models.
Result<bool> stands_in_same_frame(const Path& base_model, const Path& new_model,
                                  const std::vector<std::string>& pictures);

}  // namespace torvane::pipeline
