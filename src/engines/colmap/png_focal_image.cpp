#include "engines/colmap/png_focal_image.h"

#include <algorithm>

#include "base/text.h"
#include "engines/colmap/version.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

std::vector<std::string> files_below(const Path& folder) {
  using Walk = std::filesystem::recursive_directory_iterator;
  std::vector<std::string> names;
  std::error_code error;
  for (Walk file(folder, error); !error && file != Walk(); file.increment(error))
    if (file->is_regular_file(error)) names.push_back(file->path().lexically_relative(folder));
  std::ranges::sort(names);
  return names;
}

std::vector<std::string> listed_in(const Path& file) {
  const std::string text = platform::read_file(file).value_or("");
  std::vector<std::string> names;
  for (const std::string_view line : lines(text))
    if (!trim(line).empty()) names.emplace_back(line);
  return names;
}

std::vector<std::string> names_of(const Path& folder, const ImageNames& names) {
  if (const auto* given = std::get_if<std::vector<std::string>>(&names)) return *given;
  if (const auto* list = std::get_if<Path>(&names)) return listed_in(*list);
  return files_below(folder);
}

}  // namespace

std::optional<std::string> select_first_focal_image(const Path& folder, const ImageNames& names,
                                                    const Path& colmap) {
  std::vector<std::string> images = names_of(folder, names);
  for (std::string& name : images) std::ranges::replace(name, '\\', '/');
  const bool sound = std::ranges::all_of(images, [](const std::string& name) {
    return trim(name) == name && is_plain_relative(name);
  });
  if (images.empty() || !sound) return std::nullopt;
  std::string& first = images.front();
  if (!lower_ascii(first).ends_with("png") || !check_colmap_build_identity(colmap))
    return std::nullopt;
  return first;
}

}  // namespace torvane::engines
