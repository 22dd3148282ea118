#include "commands/desktop/paths.h"

#include "base/text.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::commands {
namespace {

// Who types a name of their own may leave out its end, by which other programs know the file. A
// file that is already called so stays: the user was not asked about it.
Path with_ending(Path path, const std::vector<FileType>& types) {
  const std::string name = lower_ascii(path.filename().native());
  for (const FileType& type : types)
    for (const std::string& extension : type.extensions)
      if (name.ends_with("." + extension)) return path;
  if (types.empty() || types[0].extensions.empty()) return path;
  const Path longer = path.native() + "." + types[0].extensions[0];
  return platform::path_exists(longer) ? path : longer;
}

}  // namespace

JSON_RECORD(FileType, required("name", &FileType::name),
            required("extensions", &FileType::extensions));
JSON_RECORD(PathQuestion, required("kind", &PathQuestion::kind),
            optional("title", &PathQuestion::title),
            optional("suggestedName", &PathQuestion::suggested_name),
            optional("beginsIn", &PathQuestion::begins_in),
            defaulted("types", &PathQuestion::types));
JSON_RECORD(RevealFile, required("path", &RevealFile::path));

Result<std::vector<Path>> choose_paths(Services& services, const PathQuestion& question) {
  std::vector<Path> paths = TRY(services.desktop.choose_paths(question));
  if (question.kind == PathKind::kNewFile)
    for (Path& path : paths) path = with_ending(std::move(path), question.types);
  return paths;
}

Result<> reveal_file(Services& services, const RevealFile& request) {
  return services.desktop.reveal_file(request.path);
}

}  // namespace torvane::commands
