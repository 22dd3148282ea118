#pragma once

#include <cstddef>

namespace torvane::json {

// Objects and arrays inside each other, the outermost counted.
inline constexpr size_t kMaximumDepth = 128;
// Of one record.
inline constexpr size_t kMaximumFields = 128;

}  // namespace torvane::json
