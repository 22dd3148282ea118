#pragma once

#include <string>

namespace torvane::commands {

// The answer of commands whose answer is no JSON.
struct Bytes {
  std::string data;
};

}  // namespace torvane::commands
