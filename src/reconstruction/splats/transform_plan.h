// A placement made ready for the records of one model: what depends on the placement alone is
// computed once, and records are then changed in place, on as many threads as one likes.
#pragma once

#include <span>
#include <vector>

#include "reconstruction/splats/harmonics.h"
#include "reconstruction/splats/ply.h"
#include "reconstruction/splats/transform.h"

namespace torvane::reconstruction {

struct GaussianTransformPlan {
  FileFrameTransform transform;
  bool identity = false;  // records stay as they are, byte for byte
  bool turns = false;
  double log_scale = 0;
  std::optional<HarmonicsRotation> harmonics;  // for a turned model whose colours have directions

  size_t stride = 0;
  std::array<size_t, 3> position{}, scale{};
  std::array<size_t, 4> rotation{};  // w, x, y, z
  std::vector<size_t> f_rest;        // channel after channel

  // Where the splat of this record goes.
  Point place(const char* record) const;
};

GaussianTransformPlan prepare_gaussian_transform(const GaussianPlyHeader& header,
                                                 const FileFrameTransform& transform);

// Moves, turns and scales splats. Fails when one leaves the range of its numbers.
Result<> apply_gaussian_transform(const GaussianTransformPlan& plan, std::span<char> records);

}  // namespace torvane::reconstruction
