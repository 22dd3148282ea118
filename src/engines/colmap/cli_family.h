// COLMAP 4 has "--FeatureExtraction.use_gpu" where 3.9 had "--SiftExtraction.use_gpu".
#pragma once

#include "base/cancel_token.h"
#include "base/enumerations.h"
#include "base/paths.h"

namespace torvane::engines {

enum class ColmapCliFamily { kLegacy39, kModern4 };
ENUM_NAMES(ColmapCliFamily, "legacy39", "modern4");

// What stands before the point in the options of each kind.
std::string extraction_options(ColmapCliFamily family);
std::string matching_options(ColmapCliFamily family);

// The family whose options, of one of these kinds, stand in a subcommand's help text.
std::optional<ColmapCliFamily> find_cli_family(std::string_view help,
                                               std::string (*options)(ColmapCliFamily));

// The program is asked once, and again when it has changed.
Result<ColmapCliFamily> colmap_cli_family(const Path& colmap, const CancelToken& cancel);

}  // namespace torvane::engines
