// Where exported pages, videos and files for agents go. A model for the user takes the place of the
// last one.
#pragma once

#include "base/result.h"

namespace torvane::commands {

// "preview.mp4", else "preview-2.mp4" and so on.
Path free_destination(const Path& folder, std::string_view stem, std::string_view ending);

// Gives the finished file such a name, and never takes another file's.
Result<Path> install_export(const Path& finished, const Path& folder, std::string_view stem,
                            std::string_view ending);

// Where exports for agents go: the folder "exports" of the project, which may be missing but must
// not lead elsewhere.
Result<Path> folder_for_agents(const Path& project);

}  // namespace torvane::commands
