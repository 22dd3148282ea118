// Caspar, bundle adjustment on the graphics card, is known to work with certain reconstructions
// only: simple cameras, each for itself and not part of a rig.
#pragma once

#include "reconstruction/mapping/mapper_command.h"

namespace torvane::reconstruction {

// Fails with the reason why this run of the mapper has to stay on the processor.
Result<> check_caspar_mapper_inputs(const MapperCommand& command);

}  // namespace torvane::reconstruction
