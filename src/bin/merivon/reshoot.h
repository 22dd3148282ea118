// `merivon generate --source-project`: the captures are added to a finished project.
#pragma once

#include "bin/merivon/captures.h"

namespace torvane::merivon {

// What the user agrees to, for the task. Nothing where the captures become a model of their own. A
// missing answer is a failure that names its option; --model-condition is asked for only when the
// project can be added to.
Result<std::optional<pipeline::ReshootOptions>> prepare_reshoot(const Generate& request,
                                                                const Captures& captures,
                                                                const Console& console);

}  // namespace torvane::merivon
