// Did the photographer stay in one place? Such pictures fit together and even become a model,
// but say nothing of how far away anything is.
#pragma once

#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

// One lens that was only turned explains the matches of nearly all pictures, or everything is in
// the same place in most of them, as from a tripod. False also where that can't be told: pictures
// of several lenses, of panorama cameras, or with too little in common.
Result<bool> taken_from_one_place(const Path& database);

}  // namespace torvane::reconstruction
