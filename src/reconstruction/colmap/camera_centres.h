#pragma once

#include <map>
#include <string>

#include "base/paths.h"
#include "base/result.h"
#include "reconstruction/colmap/sparse_model.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

// Where the image was taken.
Point camera_centre(const ColmapImage& image);

// Where all images of a model were taken, by their names.
using CameraCentres = std::map<std::string, Point, std::less<>>;
Result<CameraCentres> read_camera_centres(const Path& model);

}  // namespace torvane::reconstruction
