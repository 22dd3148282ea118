// What a web address consists of.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace torvane::net {

struct WebAddress {
  std::string scheme, host;  // in lower case
  uint16_t port = 0;         // also where the address leaves it to the scheme
  std::string path;          // "/" at the least
  bool names_user = false;   // with a password or without

  bool is_secure() const { return scheme == "https"; }
};

// Nothing when it is no absolute address. White space around it doesn't count.
std::optional<WebAddress> parse_web_address(std::string_view text);

}  // namespace torvane::net
