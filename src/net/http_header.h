#pragma once

#include <string>

namespace torvane::net {

struct HttpHeader {
  std::string name, value;
};

}  // namespace torvane::net
