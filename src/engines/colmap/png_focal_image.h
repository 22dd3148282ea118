// The known COLMAP build doesn't take the focal length from PNG files. Whoever works around that
// asks here for the picture whose metadata speaks for the set.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/paths.h"

namespace torvane::engines {

struct FocalImage {
  std::string name;  // as COLMAP knows it: relative to the folder
  Path path;
};

// The first picture of the set, if it is a PNG file and COLMAP is the known build. Without names
// the set is all files below the folder, ordered by bytes. A name that could lead elsewhere makes
// the whole set unusable.
std::optional<FocalImage> select_first_focal_image(
    const Path& folder, const std::optional<std::vector<std::string>>& names, const Path& colmap);

}  // namespace torvane::engines
