// Files dropped on the window. A page would see their names and contents, but not where they lie.
#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <vector>

#include "base/paths.h"

namespace torvane::app {

// The page stands in the window and gets no drops any more.
void take_dropped_files(GtkWidget* window, GtkWidget* page,
                        std::function<void(std::vector<Path>)> dropped);

}  // namespace torvane::app
