// What the terminal's keys do to a program whose engines run in groups of their own. Ctrl-C and its
// kin: the engines end first, and then the program ends the way the signal means. Ctrl-Z: the
// engines pause with it.
#pragma once

#include "base/cancel_token.h"

namespace torvane::platform {

// Cancels the token when the user or the system asks the program to end (SIGINT, SIGTERM, SIGHUP).
// A second request ends the program at once. SIGTSTP pauses program and engines. Call it first
// thing in main, before any thread starts.
void cancel_on_interrupt(const CancelToken& token);

// Ends the program by the signal that has come, so that the shell sees an interrupted program.
// Returns when none has come.
void end_if_interrupted();

// Someone may be looking at what goes to standard error, or to standard output.
bool errors_go_to_terminal();
bool results_go_to_terminal();

}  // namespace torvane::platform
