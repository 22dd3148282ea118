#include "commands/exports/destination.h"

#include "platform/files.h"

namespace torvane::commands {

Path free_destination(const Path& folder, std::string_view stem, std::string_view ending) {
  Path path = folder / fmt::format("{}{}", stem, ending);
  for (uint64_t number = 2; platform::path_exists(path); ++number)
    path = folder / fmt::format("{}-{}{}", stem, number, ending);
  return path;
}

Result<Path> install_export(const Path& finished, const Path& folder, std::string_view stem,
                            std::string_view ending) {
  for (;;) {
    const Path path = free_destination(folder, stem, ending);
    const auto moved = platform::install_new(finished, path);
    if (moved) return path;
    if (moved.error().io_kind() != IoKind::kAlreadyExists) return fail(moved.error());
  }
}

Result<Path> folder_for_agents(const Path& project) {
  const Path folder = TRY(platform::real_path(project)) / "exports";
  if (platform::path_exists(folder) && platform::real_path(folder) != folder)
    return fail("Export directory must not be redirected");
  return folder;
}

}  // namespace torvane::commands
