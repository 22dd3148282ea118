#pragma once

#include "pipeline/reshoot/snapshot/snapshot_record.h"
#include "pipeline/state/execution_plan.h"
#include "pipeline/state/reshoot_recipe.h"

namespace torvane::pipeline {

// How a run adds captures to the project that this snapshot is of: what the recipe has settled with
// the user, as the stages of every run read it.
ExecutionPlan plan_reshoot(const ReshootRecipe& recipe, const ReshootSnapshotV3& snapshot,
                           std::string model_sha256);

}  // namespace torvane::pipeline
