#pragma once

namespace torvane::commands {

// Removes what exports and imports were writing when an earlier program ended. For the start of
// this one: later it would be its own work.
void remove_unfinished_models();

}  // namespace torvane::commands
