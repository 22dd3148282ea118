// How a project's folder is called and what lies where in it.
#pragma once

#include <string>
#include <string_view>

#include "base/paths.h"
#include "base/uuid.h"

namespace torvane::project {

struct ProjectPaths {
  Uuid id;
  Path root;
  Path project_file, state_file;
  Path source_dir;
  Path work_dir, frames_dir, colmap_frames_dir, masks_dir, colmap_dir, brush_dir;
  Path logs_dir;
};

ProjectPaths build_project_paths(const Uuid& id, const Path& folder);

// A display name as the name of a folder, valid on every system that the project may be taken to.
std::string project_folder_name(std::string_view display_name);

// A child of the folder that doesn't exist yet: the name, else with "-2", "-3" ... behind it.
Path unique_child_path(const Path& parent, const std::string& name);

}  // namespace torvane::project
