// Files in the working folders of a run: prepared frames, COLMAP's images and its masks.
//
// Many are second names of the user's own photos. So none is ever written in place: a file is made
// under another name beside its place and then takes it, replacing whatever was there.
#pragma once

#include <string_view>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::media {

// A second name for the source, or a copy where that is not possible.
Result<> place_file(const Path& source, const Path& destination, const CancelToken& cancel = {});
// A copy in any case; its blocks are shared where the file system can.
Result<> copy_file(const Path& source, const Path& destination, const CancelToken& cancel = {});
Result<> write_working_file(const Path& destination, std::string_view bytes);

}  // namespace torvane::media
