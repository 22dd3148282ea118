// Did the photographer only turn on the spot? Such pictures fit together and even become a model,
// but say nothing of how far away anything is.
#pragma once

#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

// One lens that was only turned explains the matches of nearly all pictures. False also where that
// can't be told: pictures of several lenses, of panorama cameras, or with too little in common.
Result<bool> camera_only_turned(const Path& database);

// Most pictures show everything in the same place, as from a tripod: at most, things moved before
// it.
Result<bool> camera_stood_still(const Path& database);

}  // namespace torvane::reconstruction
