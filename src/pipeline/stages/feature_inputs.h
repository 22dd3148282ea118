// COLMAP passes over what it can't read and still reports success. Here its pictures are looked at
// before it is.
#pragma once

#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::pipeline {

struct FeatureInputs {
  Path images, masks;              // folders; a mask is called like its picture, with ".png" behind
  std::vector<std::string> names;  // below `images`
  bool masks_required = false;
};

// Every picture is there once, inside its folder. True when masks are to be used: then every
// picture has one, of its own stored size.
Result<bool> check_feature_inputs(const FeatureInputs& inputs, const CancelToken& cancel);

}  // namespace torvane::pipeline
