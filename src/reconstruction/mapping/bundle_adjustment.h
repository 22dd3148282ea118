// On what the mapper adjusts its model: on the processor, or the global part of it on a graphics
// card where that is known to work and worth it.
#pragma once

#include "engines/colmap/caspar.h"
#include "engines/colmap/command.h"
#include "reconstruction/mapping/mapper_command.h"

namespace torvane::reconstruction {

// The reason is the line "BA: ..." for the log. Only a version that this program doesn't know is a
// failure.
Result<engines::BaBackendDecision> choose_mapper_ba_backend(const MapperCommand& command,
                                                            const Path& colmap,
                                                            const CancelToken& cancel);

// For whatever reason, in the same form.
engines::BaBackendDecision adjust_on_processor(std::string_view reason);

}  // namespace torvane::reconstruction
