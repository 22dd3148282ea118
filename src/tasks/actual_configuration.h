// What a run has really used, told from its project's state: tier, frames, training, inputs. Tasks
// keep it, so that lists and agents need not read every project.
#pragma once

#include "json/value.h"

namespace torvane::tasks {

json::Value summarize_state(const json::Value& state);

}  // namespace torvane::tasks
