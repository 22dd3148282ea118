#include "base/paths.h"

#include <algorithm>

#include "base/text.h"

namespace torvane {

std::string shown(const Path& path) { return to_utf8(path.native()); }

Path tidy(const Path& path) {
  Path result = path.root_directory();
  for (const Path& component : path.relative_path())
    if (!component.empty() && component != ".") result /= component;
  return result.empty() && !path.empty() ? Path(".") : result;
}

bool same_path(const Path& a, const Path& b) { return tidy(a) == tidy(b); }

bool is_inside(const Path& path, const Path& root) {
  const Path inner = tidy(path), outer = tidy(root);
  if (std::ranges::find(inner, Path("..")) != inner.end()) return false;
  return std::ranges::mismatch(inner, outer).in2 == outer.end();
}

bool is_plain_component(std::string_view name) {
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\\:\0", 4)) == std::string_view::npos;
}

bool is_plain_relative(const Path& path) {
  if (path.empty() || path.is_absolute()) return false;
  return std::ranges::all_of(path, [](const Path& component) {
    return !component.empty() && component != "." && component != ".." &&
           component.native().find('\0') == std::string::npos;
  });
}

}  // namespace torvane
