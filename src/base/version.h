#pragma once

#include <string_view>

namespace torvane {

// As CMakeLists.txt has it.
inline constexpr std::string_view kVersion = "0.9.1";

// What this program is built for.
inline constexpr std::string_view kSystem = "linux";
#ifdef __aarch64__
inline constexpr std::string_view kArchitecture = "aarch64";
#else
inline constexpr std::string_view kArchitecture = "x86_64";
#endif

}  // namespace torvane
