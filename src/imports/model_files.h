// Which files make up a splat model that the user has, and whether two sets of files are the same
// model.
#pragma once

#include "base/cancel_token.h"
#include "project/project_metadata.h"
#include "reconstruction/splats/splat_file.h"

namespace torvane::imports {

// The model's main file and, for a SOG in several files, the pictures that it names. Refuses names
// that lead out of its folder, also by a link.
Result<std::vector<Path>> collect_sog_files(const Path& main);

// A PLY that can be a project's model as it is: with splats, and nothing behind them.
Result<reconstruction::SplatFile> open_plain_ply(const Path& file);

// By their content, wherever they lie. The names count where there are several.
Result<project::ExternalFileFingerprint> fingerprint_model_files(std::vector<Path> files,
                                                                 const CancelToken& cancel = {});

}  // namespace torvane::imports
