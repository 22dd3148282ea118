#include "engines/engine_paths.h"

#include "platform/files.h"
#include "platform/user_folders.h"

namespace torvane::engines {

EnginePaths EnginePaths::below(const Path& folder) {
  const Path root = platform::absolute_path(folder).value_or(folder);
  return {.root = root,
          .ffmpeg = root / "ffmpeg/ffmpeg",
          .ffprobe = root / "ffmpeg/ffprobe",
          .colmap = root / "colmap/bin/colmap",
          .brush = root / "brush/brush_app"};
}

EnginePaths resolve_engine_dir(const std::optional<Path>& resources) {
  const char* named = std::getenv("KESTRANO_ENGINE_DIR");
  if (named && *named) return EnginePaths::below(named);
  return EnginePaths::below(
      find_engine_folder(resources, platform::program_path().value_or(Path()), "."));
}

Path find_engine_folder(const std::optional<Path>& resources, const Path& program,
                        const Path& working_folder) {
  std::vector<Path> candidates;
  if (resources) candidates.push_back(*resources / "engines");
  for (Path folder = program; folder.has_relative_path();) {
    folder = folder.parent_path();
    candidates.push_back(folder / "engines");
  }
  candidates.push_back(working_folder / "engines");
  candidates.push_back(working_folder / ".." / "engines");
  for (const Path& candidate : candidates)
    if (platform::is_folder(candidate)) return candidate;
  return working_folder / "engines";
}

}  // namespace torvane::engines
