#include "app/window_size.h"

#include "base/log.h"
#include "json/file.h"
#include "json/record.h"
#include "project/document.h"

namespace torvane::app {
namespace {

Path file_in(const Path& data_folder) { return data_folder / "window.json"; }

}  // namespace

JSON_RECORD(WindowSize, required("width", &WindowSize::width),
            required("height", &WindowSize::height),
            required("isMaximized", &WindowSize::is_maximized));

WindowSize last_window_size(const Path& data_folder) {
  return json::read_file<WindowSize>(file_in(data_folder)).value_or(WindowSize());
}

void keep_window_size(const Path& data_folder, const WindowSize& size) {
  const auto kept = project::save_json_document(file_in(data_folder), size);
  if (!kept) log::warning("app", "The window's size isn't kept: {}", kept.error().text());
}

}  // namespace torvane::app
