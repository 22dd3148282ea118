#include "pictures.h"

#include <algorithm>
#include <fstream>
#include <vector>

#include "base/threads.h"
#include "pixels.h"
#include "temporary_folder.h"

namespace colmap {
namespace {

using torvane::Path;
using torvane::Result;
namespace files = std::filesystem;

// The first bytes of a PNG file: signature, length and name of the first chunk, width, height, and
// then the bits a channel.
bool has_16_bits(const Path& picture) {
  char start[25] = {};
  std::ifstream(picture, std::ios::binary).read(start, sizeof start);
  return std::string_view(start, 8) == "\x89PNG\r\n\x1a\n" && start[24] == 16;
}

// With 8 bits in the new place, or a link there to what 3.8 can read or nobody can.
Result<> provide(const Path& picture, const Path& place) {
  if (has_16_bits(picture))
    if (const auto pixels = kit::read_pixels(picture)) return kit::write_png(place, *pixels);
  std::error_code error;
  files::create_symlink(files::absolute(picture), place, error);
  if (error) return torvane::fail(torvane::Error::io(error.value()));
  return {};
}

}  // namespace

Result<Path> readable_pictures(const Path& folder) {
  std::error_code error;
  std::vector<Path> folders, pictures;  // relative
  for (const auto& entry : files::recursive_directory_iterator(folder, error)) {
    const bool is_folder = is_directory(entry.symlink_status(error));
    (is_folder ? folders : pictures).push_back(entry.path().lexically_relative(folder));
  }
  if (std::ranges::none_of(pictures, [&](const Path& p) { return has_16_bits(folder / p); }))
    return folder;

  const Path readable = TRY(make_temporary_folder());
  for (const Path& inner : folders) files::create_directory(readable / inner, error);
  TRY(torvane::parallel_for(pictures.size(), {}, [&](size_t i) {
    return provide(folder / pictures[i], readable / pictures[i]);
  }));
  return readable;
}

}  // namespace colmap
