#include "commands/desktop/files_dropped.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(FilesDropped, required("paths", &FilesDropped::paths),
            required("models", &FilesDropped::models),
            required("pathsAsModels", &FilesDropped::paths_as_models),
            required("others", &FilesDropped::others));
JSON_RECORD(FilesDragged, required("areHere", &FilesDragged::are_here));

FilesDropped sort_dropped_files(Services& services, std::vector<Path> paths, bool others) {
  FilesDropped dropped{.others = others};
  for (Path& path : paths) {
    const bool is_model = imports::format_of(path).has_value();
    (is_model ? dropped.models : dropped.paths_as_models)
        .push_back(remember_import_source(services, path));
    if (!is_model) dropped.paths.push_back(std::move(path));
  }
  return dropped;
}

}  // namespace torvane::commands
