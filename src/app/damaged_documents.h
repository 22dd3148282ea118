// Documents of the application that don't read any more, be it by a dying disk or by hand.
#pragma once

#include "commands/services.h"

namespace torvane::app {

// Gives them another name, so that the program works and nothing is lost. Returns a sentence for
// the user about each.
std::vector<std::string> set_aside_damaged_documents(const Path& folder,
                                                     commands::Services& services);

}  // namespace torvane::app
