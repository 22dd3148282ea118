// Ctrl-C and its kin: the program stops its engines first and then ends the way the signal means.
#pragma once

#include "base/cancel_token.h"

namespace torvane::platform {

// Cancels the token when the user or the system asks the program to end (SIGINT, SIGTERM, SIGHUP).
// A second request ends the program at once. Call it first thing in main, before any thread starts.
void cancel_on_interrupt(const CancelToken& token);

// Ends the program by the signal that has come, so that the shell sees an interrupted program.
// Returns when none has come.
void end_if_interrupted();

// Someone may be looking at what goes to standard error.
bool errors_go_to_terminal();

}  // namespace torvane::platform
