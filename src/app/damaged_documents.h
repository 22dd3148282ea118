// Documents that don't read any more, be it by a dying disk or by hand.
#pragma once

#include "commands/services.h"

namespace torvane::app {

// Gives those of the application another name, so that it works and nothing is lost. Returns a
// sentence for the user about each, and about each project that can't be listed.
std::vector<std::string> set_aside_damaged_documents(const Path& folder,
                                                     commands::Services& services);

}  // namespace torvane::app
