// project.json of whichever project lies in a folder. Who knows which one it is reads it by
// project_documents.h.
#pragma once

#include "base/result.h"
#include "project/project_metadata.h"

namespace torvane::project {

Result<ProjectMetadata> read_project_metadata(const Path& folder);

}  // namespace torvane::project
