// Last step from pictures to a sparse model: COLMAP places the cameras, and the points that they
// see, in space.
#pragma once

#include "engines/engine_step.h"
#include "process/run_context.h"
#include "reconstruction/mapping/mapper_command.h"

namespace torvane::reconstruction {

// Leaves models in the command's output folder; find_mapper_model() tells which to go on with. So
// none of an earlier run should be there.
//
// A model that is begun anew can fail, or get cameras that can't exist, only because of the pair of
// images with which it begins. Then up to three other first images are tried, each in a folder
// beside the output, and the best result is taken over. The step's log tells all of it.
Result<> run_colmap_mapper(MapperCommand command, const engines::EngineStep& step,
                           process::RunContext& run);

}  // namespace torvane::reconstruction
