// For requests that name their capture by nothing but a path.
#pragma once

#include <string_view>

#include "base/paths.h"
#include "base/service_error.h"

namespace torvane::tasks {

// INPUT_CHANGED when it has another identity than when the user saw it.
ServiceResult<> check_seen_capture(const Path& capture, std::string_view identity);

}  // namespace torvane::tasks
