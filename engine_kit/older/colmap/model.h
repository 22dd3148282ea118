// Binary models of COLMAP 3.8 made into those of 4.2.
#pragma once

#include "base/result.h"

namespace colmap {

// Adds what 4.2 writes beside the rest: each camera as a rig of its own, each image as a frame. A
// folder without a model is left alone.
torvane::Result<> complete_model(const torvane::Path& folder);

// 3.8 moves and scales a model that it extends, also when its images were to stay where they are.
// Puts the extended model back to where the first one stands.
torvane::Result<> put_back(const torvane::Path& extended, const torvane::Path& first);

}  // namespace colmap
