// `merivon generate --source-project`: the captures are added to a finished project.
#pragma once

#include "bin/merivon/captures.h"

namespace torvane::merivon {

struct Reshoot {
  // What the user agrees to, for the task. Absent: the captures become a model of their own.
  std::optional<pipeline::ReshootOptions> options;
  uint64_t project_pictures = 0;
};

// A missing answer is a failure that names its option; --model-condition is asked for only when the
// project can be added to.
Result<Reshoot> prepare_reshoot(const Generate& request, const Captures& captures,
                                const Console& console);

}  // namespace torvane::merivon
