// What helps the user with files that can't be used as pictures, for Error::with_advice().
#pragma once

#include <string>

#include "base/paths.h"

namespace torvane::media {

// For a picture that can't be read: programs and phones save other formats under the name of a JPG.
std::string advice_for_picture(const Path& picture);

// For a folder without pictures: they may lie in folders inside it, have another format or be
// videos. Empty where nothing is known.
std::string advice_for_folder(const Path& folder);

}  // namespace torvane::media
