// The file with which COLMAP finds pictures that look alike. It comes with the engine; loop
// detection and the search for matching sources need it.
#pragma once

#include "base/cancel_token.h"
#include "engines/engine_paths.h"

namespace torvane::engines {

// Its path, once size and SHA-256 are found to be those of the engine's manifest. The error tells
// the user what to do.
Result<Path> verify_vocabulary_tree(const EnginePaths& engines, const CancelToken& cancel);

}  // namespace torvane::engines
