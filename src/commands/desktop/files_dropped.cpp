#include "commands/desktop/files_dropped.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(FilesDropped, required("paths", &FilesDropped::paths),
            required("models", &FilesDropped::models));
JSON_RECORD(FilesDragged, required("areHere", &FilesDragged::are_here));

FilesDropped sort_dropped_files(Services& services, std::vector<Path> paths) {
  FilesDropped dropped;
  for (Path& path : paths) {
    if (imports::format_of(path))
      dropped.models.push_back(remember_import_source(services, path));
    else
      dropped.paths.push_back(std::move(path));
  }
  return dropped;
}

}  // namespace torvane::commands
