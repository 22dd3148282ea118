// Documents that don't read any more, be it by a dying disk or by hand.
#pragma once

#include <string>
#include <vector>

#include "base/paths.h"

namespace torvane::app {

// Without its own documents in this folder the program can't work. Of each that doesn't read the
// user is told which line is wrong, and corrects it, or has a new one begun with all that can still
// be read. False when they close the program instead.
bool settle_damaged_documents(const Path& folder);

// A sentence for the user about each project that can't be listed.
std::vector<std::string> unlisted_projects();

}  // namespace torvane::app
