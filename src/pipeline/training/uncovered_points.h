// A training that goes on from a finished model would leave out what only later captures show: no
// splat is there that could grow.
#pragma once

#include "base/cancel_token.h"
#include "base/paths.h"
#include "base/result.h"

namespace torvane::pipeline {

// Writes the splats to a new file, and behind them one for each sparse point that none of them is
// near. Gives the number of these; where it is 0, no file is written.
Result<uint64_t> add_uncovered_points(const Path& splats, const Path& sparse_model,
                                      const Path& target, const CancelToken& cancel);

}  // namespace torvane::pipeline
