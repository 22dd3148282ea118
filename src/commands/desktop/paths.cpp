#include "commands/desktop/paths.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(FileType, required("name", &FileType::name),
            required("extensions", &FileType::extensions));
JSON_RECORD(PathQuestion, required("kind", &PathQuestion::kind),
            optional("title", &PathQuestion::title),
            optional("suggestedName", &PathQuestion::suggested_name),
            optional("beginsIn", &PathQuestion::begins_in),
            defaulted("types", &PathQuestion::types));
JSON_RECORD(RevealFile, required("path", &RevealFile::path));

Result<std::vector<Path>> choose_paths(Services& services, const PathQuestion& question) {
  return services.desktop.choose_paths(question);
}

Result<> reveal_file(Services& services, const RevealFile& request) {
  return services.desktop.reveal_file(request.path);
}

}  // namespace torvane::commands
