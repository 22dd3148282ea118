// What a finished model can be exported as.
#pragma once

#include <array>

#include "json/record.h"

namespace torvane::reconstruction {

enum class ModelFormat { kPly, kCompressedPly, kSpz, kSog };
ENUM_NAMES(ModelFormat, "ply", "compressedPly", "spz", "sog");

// spz holds coordinates only near the origin. This is what would become of a model that reaches
// further; the user is asked first.
struct Adjustment {
  std::array<double, 3> center{};  // becomes the origin
  double scale = 1;

  bool operator==(const Adjustment&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::reconstruction
