// How large the window was when the program last ended: window.json in its data folder.
#pragma once

#include <cstdint>

#include "base/paths.h"
#include "json/type.h"

namespace torvane::app {

struct WindowSize {
  int32_t width = 1500, height = 850;  // while it isn't maximized
  bool is_maximized = false;
  static const json::Type& json();
};

// The usual size where none is known.
WindowSize last_window_size(const Path& data_folder);
void keep_window_size(const Path& data_folder, const WindowSize& size);

}  // namespace torvane::app
