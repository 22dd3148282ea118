// The working pictures of photos that are gone or damaged since an earlier run.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Puts photos in the places of their own working pictures, where these were nothing else, so that
// all that was made from them still counts. Only the photos that it takes are needed: it fails as
// not found about one that is missing, and as "INPUT_CHANGED" about one that holds something else,
// as when somebody has written over a photo whose second name the picture was. Other pictures are
// left to their preparation.
Result<> restore_photos(const Run& run);

}  // namespace torvane::pipeline
