// The desktop program from its start to its end.
#pragma once

namespace torvane::app {

// Gives the exit status. A second start shows the first one's window and ends with 0.
int run_desktop_program(int count, char** arguments);

}  // namespace torvane::app
