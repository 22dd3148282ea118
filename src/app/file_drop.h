// Files dropped on the window. A page would see their names and contents, but not where they lie.
#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <vector>

#include "base/paths.h"

namespace torvane::app {

struct FileDrop {
  // `others` when there was anything that is no file here, as a picture in a browser.
  std::function<void(std::vector<Path>, bool others)> dropped;
  std::function<void(bool are_here)> dragged;  // when files come over the window, and leave it
};

// The page stands in the window and gets no drops any more.
void take_dropped_files(GtkWidget* window, GtkWidget* page, FileDrop drop);

}  // namespace torvane::app
