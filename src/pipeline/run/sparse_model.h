#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// The sparse model that the training uses: the one that GPS positions have placed, else the one of
// the reconstruction. Fails when the placed one is no longer what was recorded.
Result<Path> current_sparse_model(const Run& run);

}  // namespace torvane::pipeline
