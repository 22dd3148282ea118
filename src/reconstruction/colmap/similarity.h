// How a whole model is scaled, turned and moved, as COLMAP's model_aligner tells it.
#pragma once

#include <optional>

#include "base/paths.h"
#include "json/type.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

// Takes each point x to scale · rotation · x + translation.
struct Similarity {
  Matrix3 rotation{};
  double scale = 1;
  Point translation{};

  Point apply(const Point& point) const;
  bool operator==(const Similarity&) const = default;
  static const json::Type& json();
};

// Applies the first one, then the second.
Similarity compose_similarity(const Similarity& first, const Similarity& second);

// The file holds 16 numbers, a matrix row after row, or 8: scale, quaternion (w, x, y, z) and
// translation. Nothing for all else.
std::optional<Similarity> read_similarity_file(const Path& path);

}  // namespace torvane::reconstruction
