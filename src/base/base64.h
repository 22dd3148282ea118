#pragma once

#include <string>
#include <string_view>

namespace torvane {

// The standard alphabet, padded.
std::string base64(std::string_view bytes);

}  // namespace torvane
