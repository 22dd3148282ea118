// What the programs tell whoever looks after them. Lines go to standard error, which leaves
// standard output to results. Text from outside (paths, engine output) is an argument, never the
// format.
//
//   log::warning("pipeline::runner", "Cannot read {}: {}", shown(path), error.text());
#pragma once

#include <fmt/format.h>

#include <string_view>

namespace torvane::log {

enum class Level { kDebug, kInfo, kWarning, kError };

// Which lines are written, as directives with commas between them: a level ("debug", "info",
// "warn", "error", "off") for all, or "module=level" for one module and those below it. Where
// nothing applies, errors are written. What can't be understood is passed over with a warning.
void set_filter(std::string_view directives);
// Whether lines name their module; they do at first.
void show_modules(bool show);

void write(Level level, std::string_view module, std::string_view text);

template <class... Args>
void info(std::string_view module, fmt::format_string<Args...> format, Args&&... args) {
  write(Level::kInfo, module, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void warning(std::string_view module, fmt::format_string<Args...> format, Args&&... args) {
  write(Level::kWarning, module, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void error(std::string_view module, fmt::format_string<Args...> format, Args&&... args) {
  write(Level::kError, module, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void debug(std::string_view module, fmt::format_string<Args...> format, Args&&... args) {
  write(Level::kDebug, module, fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace torvane::log
