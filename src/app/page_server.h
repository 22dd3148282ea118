// Everything that a page asks for: its own files, the program's commands, and files of the user's
// that a command has made ready (/staged/ and the path). Pages live at
// torvane://app/, a scheme that only this window knows.
#pragma once

#include <webkit2/webkit2.h>

#include "commands/commands.h"

namespace torvane::app {

inline constexpr const char* kScheme = "torvane";
inline constexpr const char* kStartPage = "torvane://app/index.html";

// Whether the address is one of our pages.
bool is_own_page(std::string_view address);

// From now on the context answers such addresses. Each command runs on a thread of its own, which
// keeps the services alive; its answer goes through the main loop.
void serve_pages(WebKitWebContext* context, std::shared_ptr<commands::Services> services);

}  // namespace torvane::app
