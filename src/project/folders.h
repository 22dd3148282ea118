// The folders that the application calls its own.
#pragma once

#include "base/result.h"
#include "base/uuid.h"

namespace torvane::project {

// Where settings, catalog and task records lie. Not created here.
Result<Path> app_data_dir();
// The user's Documents folder.
Result<Path> documents_dir();
// Where new projects go unless the user has chosen another place.
Result<Path> default_projects_root();

// The file that marks a project folder whose documents are not complete yet.
Path creation_marker(const Path& folder, const Uuid& id);
// Creates the folder when missing, and the marker in it. Without an id the marker has only proved
// that the folder can be written to, and is gone again.
Result<> prepare_project_directory(const Path& folder, const std::optional<Uuid>& marker = {});

}  // namespace torvane::project
