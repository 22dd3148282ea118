// An engine's command line: options, each followed by its value.
#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <vector>

#include "base/numbers.h"
#include "base/paths.h"

namespace torvane::engines {

inline std::string argument_text(const char* value) { return value; }
inline std::string argument_text(const std::string& value) { return value; }
inline std::string argument_text(std::string_view value) { return std::string(value); }
// Absolute: engines work in folders of their own, where a relative path would lead elsewhere.
inline std::string argument_text(const Path& value) {
  std::error_code error;
  const Path absolute = std::filesystem::absolute(value, error);
  return error ? value.native() : absolute.native();
}
inline std::string argument_text(std::integral auto value) {
  return std::to_string(value);  // true is 1
}
inline std::string argument_text(std::floating_point auto value) { return plain_number(value); }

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
