// How much of the processor a program gets.
#pragma once

#include <cstdint>

namespace torvane::platform {

// As many threads as would do on an idle machine what all threads of this one do for a program that
// gives way to others, beside everything that those do at this moment. Looks for a tenth of a
// second.
double free_threads();

// Threads of this program, and of those that it has started, that run or wait for a processor.
uint64_t own_running_threads();

// For long work: this thread, and all threads and programs that it starts from now on, leave the
// processor to what the user does meanwhile.
void give_way_to_others();

}  // namespace torvane::platform
