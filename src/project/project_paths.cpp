#include "project/project_paths.h"

#include <fmt/format.h>

#include "base/text.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::project {
namespace {

bool is_allowed(std::string_view character) {
  const auto first = static_cast<uint8_t>(character[0]);
  if (first == 0xC2) return static_cast<uint8_t>(character[1]) >= 0xA0;  // U+0080 to U+009F
  return first >= 0x20 && first != 0x7F && !std::string_view("\"*/:<>?\\|").contains(character[0]);
}

}  // namespace

ProjectPaths build_project_paths(const Uuid& id, const Path& folder) {
  const Path work = folder / "work";
  return {.id = id,
          .root = folder,
          .project_file = folder / "project.json",
          .state_file = folder / "state.json",
          .source_dir = folder / "source",
          .work_dir = work,
          .frames_dir = work / "frames",
          .colmap_frames_dir = work / "colmap_frames",
          .masks_dir = work / "masks",
          .colmap_dir = work / "colmap",
          .brush_dir = work / "brush",
          .logs_dir = folder / "logs"};
}

std::string project_folder_name(std::string_view display_name) {
  const std::string text = to_utf8(display_name);
  std::string mapped;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view character = first_characters(rest, 1);
    mapped += is_allowed(character) ? character : "_";
    rest.remove_prefix(character.size());
  }
  std::string_view name = mapped;
  while (is_white_space(first_characters(name, 1)))
    name.remove_prefix(first_characters(name, 1).size());
  while (is_white_space(last_characters(name, 1)) || name.ends_with('.'))
    name.remove_suffix(last_characters(name, 1).size());
  if (name.empty()) return "project";

  name = first_characters(name, 64);
  // A file system takes 255 bytes; the rest is for the date before the name and a number behind it.
  while (name.size() > 200) name.remove_suffix(last_characters(name, 1).size());
  return std::string(name);
}

Path unique_child_path(const Path& parent, const std::string& name) {
  if (!platform::path_exists(parent / name)) return parent / name;
  for (int n = 2; n <= 9999; ++n) {
    const Path path = parent / fmt::format("{}-{}", name, n);
    if (!platform::path_exists(path)) return path;
  }
  return parent / fmt::format("{}-{}", name, platform::random_uuid().text());
}

}  // namespace torvane::project
