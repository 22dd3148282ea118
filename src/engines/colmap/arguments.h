// COLMAP's command lines: the subcommand, then options, each followed by its value.
#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <vector>

#include "base/paths.h"

namespace torvane::engines {

inline std::string argument_text(const char* value) { return value; }
inline std::string argument_text(const std::string& value) { return value; }
inline std::string argument_text(const Path& value) { return value.native(); }
inline std::string argument_text(std::integral auto value) {
  return std::to_string(value);  // true is 1
}

void add_option(std::vector<std::string>& arguments, std::string option, const auto& value) {
  arguments.push_back(std::move(option));
  arguments.push_back(argument_text(value));
}
// Left out where there is no value.
template <class T>
void add_option(std::vector<std::string>& arguments, std::string option,
                const std::optional<T>& value) {
  if (value) add_option(arguments, std::move(option), *value);
}

}  // namespace torvane::engines
