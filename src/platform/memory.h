// How much memory a program can get.
#pragma once

#include <cstdint>

namespace torvane::platform {

// In bytes, without taking any from programs that run. The largest number where nobody knows.
uint64_t free_memory();

}  // namespace torvane::platform
