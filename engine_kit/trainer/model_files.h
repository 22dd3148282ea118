// Models on the disk: binary PLY files, and the one that training begins with.
#pragma once

#include <span>

#include "trainer/dataset.h"
#include "trainer/splat.h"

namespace trainer {

Result<StoredModel> read_model(const Path& path);
// The file appears under its name only when it is whole.
Result<> write_model(const Path& path, std::span<const Splat> splats, int degree);

// A round splat on every point, which nearly fills the gap to the next.
Model model_from_points(std::span<const Point> points);

}  // namespace trainer
