// The folders of a project in which a run works.
#pragma once

#include <functional>
#include <optional>

#include "base/result.h"
#include "project/project_paths.h"

namespace torvane::project {

// Makes those that are missing, so that all of them may be deleted to free space. Whatever stands
// in the place of one is set aside, and links are removed: a run would write through them to files
// that aren't the project's. Gives a line for each thing that had to go.
//
// Only `work` as a whole may be a link, to a folder on another disk. There the project gets a
// folder of its own, and the link leads to that from then on: whatever else lies there is nobody's
// business. It works in the linked folder itself only when `is_own_work` says that its files are
// there, as those of projects that are older than this rule.
Result<std::vector<std::string>> restore_working_folders(
    const ProjectPaths& paths, const std::function<bool()>& is_own_work = [] { return false; });

// The folder that a run has made for this project where `work` led to another disk, and to which it
// leads since. It may be gone: its disk is switched off, or somebody has deleted it.
std::optional<Path> find_work_elsewhere(const ProjectPaths& paths);

// Gives what is in the way another name beside its place, and returns that.
Result<Path> set_aside(const Path& path);

// Where in the project's folder the file really lies, all links resolved; Error::unsupported_path()
// where that is outside. What lies in `work` is inside, wherever that leads to.
Result<Path> resolve_in_project(const Path& project, const Path& file);

}  // namespace torvane::project
