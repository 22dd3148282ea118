// `merivon generate`: from captures to a model.
#pragma once

#include "bin/merivon/command_line.h"
#include "bin/merivon/console.h"

namespace torvane::merivon {

// With --inspect only what was found in the captures, and nothing is made.
Result<Output> generate(const Generate& request, const Console& console);

}  // namespace torvane::merivon
