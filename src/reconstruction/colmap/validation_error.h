// What users are told about a reconstruction that can't be trained from, whatever is wrong with it.
#pragma once

#include <string_view>

#include "base/result.h"

namespace torvane::reconstruction {

std::unexpected<Error> colmap_data_mismatch_error();
// The same with the reason in the log.
std::unexpected<Error> imported_colmap_validation_error(std::string_view reason);

}  // namespace torvane::reconstruction
