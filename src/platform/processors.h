// How much of the processor a program gets.
#pragma once

namespace torvane::platform {

// As many threads as would do on an idle machine what all threads of this one do for a program
// beside everything else that wants to run now.
double free_threads();

}  // namespace torvane::platform
