// Pictures that are added to a finished project must not move what is already there: the project's
// splat model stands in the same space.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::pipeline {

// These pictures have the same places in both sparse models, but for rounding.
Result<bool> stands_in_same_frame(const Path& base_model, const Path& new_model,
                                  const std::vector<std::string>& pictures);

}  // namespace torvane::pipeline
