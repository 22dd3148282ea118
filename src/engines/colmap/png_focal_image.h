// The known COLMAP build doesn't take the focal length from PNG files. Whoever works around that
// asks here for the picture whose metadata speaks for the set.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/paths.h"

namespace torvane::engines {

// All files below the folder, ordered by bytes, or only some: by their names, or by a file with a
// name in each line.
using ImageNames = std::variant<std::monostate, std::vector<std::string>, Path>;

// The name of the first picture, if it is a PNG file and COLMAP is the known build. A name that
// could lead elsewhere makes the whole set unusable.
std::optional<std::string> select_first_focal_image(const Path& folder, const ImageNames& names,
                                                    const Path& colmap);

}  // namespace torvane::engines
