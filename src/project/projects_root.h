// The folder for new projects, which may lie on a drive that isn't always there.
#pragma once

#include "base/result.h"

namespace torvane::project {

// It isn't there, although the user has chosen it or projects are known to lie in it.
bool is_projects_root_away(const Path& root);

// Makes the folder at the first start and where the user has just named a new one. Fails as not
// found while a known one is away: a new folder in its place would hide what comes back.
Result<> prepare_projects_root(const Path& root);

// Proves by a real file that the folder that the user has just chosen, created when missing, can
// hold projects.
Result<> ensure_writable_projects_root(const Path& folder);

}  // namespace torvane::project
