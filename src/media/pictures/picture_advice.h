// What helps the user with files that can't be used as pictures, for Error::with_advice().
#pragma once

#include <string>
#include <vector>

#include "base/paths.h"

namespace torvane::media {

// The first few of them, where there may be any number.
std::string first_names(std::vector<std::string> names);

// For a picture that can't be read: programs and phones save other formats under the name of a JPG.
std::string advice_for_picture(const Path& picture);

// For a folder without pictures: they may lie in folders inside it, have another format or be
// videos. Empty where nothing is known.
std::string advice_for_folder(const Path& folder);

// What lies with a folder's pictures and is no part of them: folders inside it with pictures of
// their own, and videos.
std::vector<Path> captures_beside_pictures(const Path& folder);
std::string unused_captures_warning(const std::vector<Path>& captures);

// The names of a folder's pictures that are neither JPG nor PNG. Those that lie there as one of
// these, too, don't count: many cameras write each photo twice.
std::vector<std::string> pictures_of_other_formats(const Path& folder);
std::string other_formats_warning(const std::vector<std::string>& pictures);

}  // namespace torvane::media
