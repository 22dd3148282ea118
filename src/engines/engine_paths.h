// Where the outside engines are.
#pragma once

#include <optional>

#include "base/paths.h"

namespace torvane::engines {

// All absolute: engines run in folders of their own.
struct EnginePaths {
  Path root;
  Path ffmpeg;   // ffmpeg/ffmpeg
  Path ffprobe;  // ffmpeg/ffprobe
  Path colmap;   // colmap/bin/colmap
  Path brush;    // brush/brush_app

  // Whether they exist is not asked: what is missing shows when it is needed.
  static EnginePaths below(const Path& folder);
};

// The engines in the folder that KESTRANO_ENGINE_DIR names, else in the first "engines" folder that
// find_engine_folder() meets. `resources` is a folder that the program was installed with.
EnginePaths resolve_engine_dir(const std::optional<Path>& resources = {});

// Looks below the resources, beside the program and above it, and only then in the working folder
// and beside it: that may be a downloaded folder, which must not bring its own programs. The
// working folder's "engines" when there is none at all.
Path find_engine_folder(const std::optional<Path>& resources, const Path& program,
                        const Path& working_folder);

}  // namespace torvane::engines
