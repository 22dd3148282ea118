// engine-health.log in the programs' data folder: what the checks of graphics cards found, for
// whoever has to explain why a machine uses the processor only.
#pragma once

#include <string_view>

namespace torvane::engines {

// Adds one line with the time. Begins anew once the log is longer than half a MiB. A log that can't
// be written is no failure.
void append_engine_health_log(std::string_view message);

}  // namespace torvane::engines
