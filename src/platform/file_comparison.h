#pragma once

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::platform {

// Reads as little as it takes to tell.
Result<bool> files_have_identical_content(const Path& a, const Path& b,
                                          const CancelToken& cancel = {});

}  // namespace torvane::platform
