#include "engines/colmap/png_focal_image.h"

#include <algorithm>

#include "base/text.h"
#include "engines/colmap/build.h"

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

}  // namespace

std::optional<FocalImage> select_first_focal_image(
    const Path& folder, const std::optional<std::vector<std::string>>& names, const Path& colmap) {
  std::vector<std::string> images = names ? *names : files_below(folder);
  for (std::string& name : images) std::ranges::replace(name, '\\', '/');
  const bool sound = std::ranges::all_of(images, [](const std::string& name) {
    return trim(name) == name && is_plain_relative(name);
  });
  if (images.empty() || !sound) return std::nullopt;
  const std::string& first = images.front();
  if (!lower_ascii(first).ends_with("png") || !check_colmap_build_identity(colmap))
    return std::nullopt;
  return FocalImage{first, folder / first};
}

}  // namespace torvane::engines
