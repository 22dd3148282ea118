#pragma once

#include <filesystem>

namespace colmap {

// Adds to a binary model of 3.8 what 4.2 writes beside it: each camera as a rig of its own, each
// image as a frame. A folder without a model is left alone.
void complete_model(const std::filesystem::path& folder);

}  // namespace colmap
