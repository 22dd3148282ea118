// Is what the user selected of a kind that a generation accepts? Looks only at names and
// kinds of files.
#pragma once

#include <vector>

#include "base/result.h"

namespace torvane::pipeline {

// The path is a file of a COLMAP reconstruction, or a folder that holds one.
Result<bool> probe_colmap_data(const Path& path);

inline constexpr std::string_view kOnePictureAdvice = "一张图片不够。";

// Refuses COLMAP data as kColmapDisabled; a single picture, a folder without two pictures and files
// of other kinds as kUnsupportedInput.
Result<> screen_material_paths(const std::vector<Path>& paths);

}  // namespace torvane::pipeline
