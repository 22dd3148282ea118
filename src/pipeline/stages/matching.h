// Which pictures of a run are compared with each other.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

enum class MatchingReach {
  kNormal,
  kExpanded,  // more of the pairs that may have something in common
};

// What has been matched before stays. Fails when nothing at all fits together.
Result<> match_sources(Run& run, MatchingReach reach);

}  // namespace torvane::pipeline
