#pragma once

#include <string_view>

namespace torvane {

// As CMakeLists.txt has it.
inline constexpr std::string_view kVersion = "0.9.1";

}  // namespace torvane
