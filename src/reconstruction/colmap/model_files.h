// The files of a COLMAP model, and the pictures that it names.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "base/sha256.h"

namespace torvane::reconstruction {

// What every binary model has.
inline constexpr std::array kBinaryModelFiles = {"cameras.bin", "images.bin", "points3D.bin"};

// The files that belong to the model: cameras, images, points3D and, where COLMAP 4 has written
// them, rigs and frames. All are binary where "cameras.bin" exists, else all are text. Links are
// refused.
Result<std::vector<Path>> locate_colmap_model_files(const Path& model);

// The identity of a model by the content of its files.
Result<std::string> hash_sparse_model_files(const Path& model, const CancelToken& cancel = {});

// Takes a file of an older project into the identity of that project: what it is there for, its
// name and its content. Links are refused.
Result<> hash_legacy_identity_input(Sha256& identity, std::string_view role, std::string_view name,
                                    const Path& file, const CancelToken& cancel = {});

// A model's name for a picture: a relative path that means the same on every system.
bool is_safe_image_name(std::string_view name);
// The file of that name, without links, inside the folder and there. Everything else is refused.
Result<Path> resolve_contained_file(const Path& folder, std::string_view name);

}  // namespace torvane::reconstruction
