#include "arguments.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace colmap {
namespace {

struct Option {
  std::string_view name, default_value;
  std::string_view becomes;  // the name in 3.8, "idle" or "fixed"
};

Option option_of_line(std::string_view line) {
  Option option;
  const size_t equals = line.find('='), bar = line.find(" | ");
  option.name = line.substr(0, equals);
  option.default_value = line.substr(equals + 1, bar == line.npos ? bar : bar - equals - 1);
  option.becomes = bar == line.npos ? option.name : line.substr(bar + 3);
  return option;
}

std::vector<Option> options_of(const Command& command) {
  std::vector<Option> options;
  for (const std::string_view list : command.options)
    for (const std::string_view line : torvane::lines(list))
      if (!line.empty()) options.push_back(option_of_line(line));
  return options;
}

std::string_view plain_boolean(std::string_view value) {
  return value == "true" ? "1" : value == "false" ? "0" : value;
}

}  // namespace

std::string help(const Command& command) {
  std::string text = "  -h [ --help ]\n";
  for (const Option& option : options_of(command)) {
    text += fmt::format("  --{} arg", option.name);
    if (!option.default_value.empty()) text += fmt::format(" (={})", option.default_value);
    text += '\n';
  }
  return text;
}

torvane::Result<Options> parse_options(const Command& command, const front::Arguments& arguments) {
  const std::vector<Option> known = options_of(command);
  Options options;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    const size_t equals = argument.find('=');
    const std::string option = argument.substr(0, equals);
    if (!option.starts_with("--") ||
        std::ranges::find(known, std::string_view(option).substr(2), &Option::name) == known.end())
      return torvane::fail(fmt::format("unrecognised option '{}'", option));
    if (equals == argument.npos && i + 1 == arguments.size())
      return torvane::fail(fmt::format("the required argument for option '{}' is missing", option));
    const std::string value =
        equals == argument.npos ? arguments[++i] : argument.substr(equals + 1);
    if (!options.emplace(option.substr(2), value).second)
      return torvane::fail(fmt::format("option '{}' cannot be specified more than once", option));
  }
  return options;
}

torvane::Result<front::Arguments> arguments_for_3_8(const Command& command,
                                                    const Options& options) {
  Options translated;
  for (const Option& option : options_of(command)) {
    const auto given = options.find(option.name);
    if (given == options.end() || option.becomes == "idle") continue;
    const std::string& value = given->second;
    const bool leaves_it_open = value.empty() || value == "-1";  // not always known to 3.8
    if (plain_boolean(value) == option.default_value &&
        (option.becomes == "fixed" || leaves_it_open))
      continue;
    if (option.becomes == "fixed")
      return torvane::fail(
          fmt::format("--{} {} is not supported by this build", option.name, value));
    translated.insert_or_assign(std::string(option.becomes), value);
  }
  if (!command.use_gpu_option.empty()) translated.emplace(command.use_gpu_option, "0");

  front::Arguments arguments = {std::string(command.name)};
  for (const auto& [name, value] : translated) {
    arguments.push_back("--" + name);
    arguments.push_back(value);
  }
  return arguments;
}

}  // namespace colmap
