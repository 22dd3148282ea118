// Caspar, bundle adjustment on the graphics card, is known to work with certain reconstructions
// only: simple cameras, each for itself and not part of a rig.
#pragma once

#include "reconstruction/mapping/mapper_command.h"

namespace torvane::reconstruction {

// Fails with the reason why this run of the mapper has to stay on the processor.
Result<> check_caspar_mapper_inputs(const MapperCommand& command);

// By these a reconstruction is large enough to be worth it.
struct DatabaseTotals {
  uint64_t keypoints = 0;
  uint64_t verified_matches = 0;
};
Result<DatabaseTotals> read_caspar_dataset_counts(const Path& database);

}  // namespace torvane::reconstruction
