// The one form in which a photo that can't be used is told.
#pragma once

#include "base/failure_name.h"

namespace torvane::media {

// "图片解码失败 /photos/1.jpg：..."
Error picture_error(FailureName name, std::string_view what, const Path& picture,
                    const Error& cause);

}  // namespace torvane::media
