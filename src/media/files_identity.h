// An input that was analysed has to be the same when it is used. Its identity covers where its
// files lie, their sizes and the times when they were last changed, but not what is in them.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::media {

// `kind` keeps inputs of different kinds apart that have the same files. Something that is no
// regular file is an unsupported path.
Result<std::string> compute_files_identity(std::string_view kind, const std::vector<Path>& files);

// Of the pictures directly in a folder.
Result<std::string> compute_image_folder_identity(const Path& folder);

// The same in its older form, for those who have kept one.
Result<std::string> compute_input_source_identity(const Path& folder);

// What the user is told when an identity is not the one that was expected.
Error material_changed_error();

}  // namespace torvane::media
