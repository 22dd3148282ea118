// The trainer build that the engine folder's manifest describes.
#pragma once

#include "engines/engine_paths.h"

namespace torvane::engines {

// The installed trainer is that build, and reads cameras of this model (COLMAP's number) as COLMAP
// writes them. Training images then need not be undistorted before. The program is read once, and
// again when it was exchanged.
bool is_locked_trainer_executable(const EnginePaths& engines, uint32_t camera_model);

}  // namespace torvane::engines
