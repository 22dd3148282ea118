// The COLMAP reconstruction of an imported project. It belongs to the user, who may have changed or
// moved any of it since.
#pragma once

#include "base/cancel_token.h"
#include "project/project_metadata.h"

namespace torvane::pipeline {

// Database, pictures and sparse model are there and tell of the same: new pictures can join them.
// All pictures are from one ordinary camera. Gives their names.
Result<std::vector<std::string>> check_imported_reconstruction(
    const project::ImportedColmapProvenance& colmap, const CancelToken& cancel);

}  // namespace torvane::pipeline
