// Texts within addresses.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvane {

// Letters, digits and "-._~" stay as they are.
std::string percent_encoded(std::string_view text);
// Nothing when it is cut off or not encoded so.
std::optional<std::string> percent_decoded(std::string_view text);

}  // namespace torvane
