// The desktop as GTK knows it: dialogs, the file manager, the browser.
#pragma once

#include <gtk/gtk.h>

#include "commands/desktop/desktop.h"

namespace torvane::app {

// Dialogs stand before the window that `parent` gives when one is opened.
commands::Desktop gtk_desktop(std::function<GtkWindow*()> parent);

}  // namespace torvane::app
