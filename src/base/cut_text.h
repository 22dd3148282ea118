// Texts that have to fit into so many bytes of UTF-8, without half a character at the cut.
#pragma once

#include <cstddef>
#include <string_view>

namespace torvane {

std::string_view first_bytes(std::string_view text, size_t count);
std::string_view last_bytes(std::string_view text, size_t count);

}  // namespace torvane
