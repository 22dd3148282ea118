// The two ways in which COLMAP data is refused.
#pragma once

#include <string_view>

#include "base/result.h"

namespace torvane::reconstruction {

// For the user: a reconstruction that can't be trained from, whatever is wrong with it.
std::unexpected<Error> colmap_data_mismatch_error();
// The mismatch error, with the reason in the log.
std::unexpected<Error> imported_colmap_validation_error(std::string_view reason);

// Inside a run: something that an earlier stage has made can't be used again.
std::unexpected<Error> artifact_unavailable_error();

}  // namespace torvane::reconstruction
