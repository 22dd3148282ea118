// COLMAP 4 has "--FeatureExtraction.use_gpu" where 3.9 had "--SiftExtraction.use_gpu".
#pragma once

#include "base/cancel_token.h"
#include "base/enumerations.h"
#include "base/paths.h"

namespace torvane::engines {

enum class ColmapCliFamily { kLegacy39, kModern4 };
ENUM_NAMES(ColmapCliFamily, "legacy39", "modern4");

// By the help text of a subcommand that finds features or matches them.
std::optional<ColmapCliFamily> find_cli_family(std::string_view help);

// The program is asked once, and again when it has changed.
Result<ColmapCliFamily> colmap_cli_family(const Path& colmap, const CancelToken& cancel);

// What stands before the point in the options of each kind.
std::string extraction_options(ColmapCliFamily family);
std::string matching_options(ColmapCliFamily family);

}  // namespace torvane::engines
