#pragma once

#include "base/cancel_token.h"
#include "engines/engine_paths.h"

namespace torvane::engines {

// Fails, in words for the user, where the installed COLMAP doesn't know the camera that sees all
// around it. Asked before a panorama is worked on: COLMAP itself would only fail hours later.
Result<> check_panorama_support(const EnginePaths& engines, const CancelToken& cancel);

}  // namespace torvane::engines
