// Tests drive the window as a user would, through WebKitWebDriver. Only where TORVANE_AUTOMATION is
// set: whoever drives the pages can do all that they can.
#pragma once

#include <webkit2/webkit2.h>

namespace torvane::app {

bool is_automated();
void allow_automation(WebKitWebContext* context, WebKitWebView* page);

}  // namespace torvane::app
