// Projects of the first versions, in which COLMAP read the frames themselves. There is no second
// set of images to compare them with, so frames, database and sparse model have to prove each
// other.
#pragma once

#include <string>

#include "base/cancel_token.h"
#include "base/result.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// They are whole and belong together, as those versions left them: all frames from one ordinary
// camera. Gives the identity of their content.
Result<std::string> validate_legacy_frame_set(const project::ProjectPaths& paths,
                                              const Path& sparse_model, uint64_t frame_count,
                                              const CancelToken& cancel);

}  // namespace torvane::pipeline
