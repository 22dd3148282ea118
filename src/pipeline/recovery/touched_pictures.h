// Pictures of earlier runs that have got another date since.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Reads them, so that run.digests knows whether they are still the same before anybody asks. Many
// are second names of the user's photos, and a copied project has new dates throughout: with many
// GB it takes minutes, of which the user is told.
Result<> read_touched_pictures(const Run& run);

}  // namespace torvane::pipeline
