#pragma once

#include "pipeline/training/capture_budget.h"

namespace torvane::pipeline {

// What a sparse model has seen, read from its files without keeping it in memory. Panoramas must
// have become flat pictures before; a model with one, or one that is damaged, is invalid training
// data.
Result<ModelCoverage> measure_model_coverage(const Path& sparse_model,
                                             const CancelToken& cancel = {});

}  // namespace torvane::pipeline
