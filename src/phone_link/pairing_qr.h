// The code on the screen that a phone's camera reads.
#pragma once

#include <optional>
#include <string>

namespace torvane::phone_link {

// An SVG document; nothing for a text that is too long for any code.
std::optional<std::string> render_pairing_qr(const std::string& text);

}  // namespace torvane::phone_link
