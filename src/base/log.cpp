#include "base/log.h"

#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <vector>

#include "base/text.h"

namespace torvane::log {
namespace {

spdlog::logger& logger() {
  static spdlog::logger instance = [] {
    const char* no_color = std::getenv("NO_COLOR");
    const auto mode =
        no_color && *no_color ? spdlog::color_mode::never : spdlog::color_mode::automatic;
    spdlog::logger made("torvane", std::make_shared<spdlog::sinks::stderr_color_sink_mt>(mode));
    made.set_level(spdlog::level::trace);
    made.set_pattern("%Y-%m-%dT%H:%M:%S.%eZ %^%l%$ %v", spdlog::pattern_time_type::utc);
    return made;
  }();
  return instance;
}

constexpr std::string_view kLibrary = "torvane_lib::";

struct Directive {
  std::string module;  // empty: all
  int least;           // of Level; one above the last for "off"
};

struct Settings {
  std::mutex mutex;
  std::vector<Directive> directives = {{"", static_cast<int>(Level::kInfo)}};
  bool show_modules = true;
};

Settings& settings() {
  static Settings instance;
  return instance;
}

std::optional<Directive> parse_directive(std::string_view text) {
  constexpr std::string_view kLevels[] = {"debug", "info", "warn", "error", "off"};
  Directive directive;
  if (const size_t equals = text.find('='); equals != std::string_view::npos) {
    std::string_view module = text.substr(0, equals);
    if (module.starts_with(kLibrary)) module.remove_prefix(kLibrary.size());
    directive.module = module;
    text.remove_prefix(equals + 1);
  }
  const auto level = std::ranges::find(kLevels, lower_ascii(text));
  if (level == std::end(kLevels)) return std::nullopt;
  directive.least = static_cast<int>(level - kLevels);
  return directive;
}

// The directive that names the module most closely decides.
bool is_wanted(Level level, std::string_view module) {
  const Directive* closest = nullptr;
  for (const Directive& directive : settings().directives) {
    const std::string& name = directive.module;
    const bool applies = name.empty() || module == name ||
                         (module.starts_with(name) && module.substr(name.size()).starts_with("::"));
    if (applies && (!closest || name.size() >= closest->module.size())) closest = &directive;
  }
  return static_cast<int>(level) >= (closest ? closest->least : static_cast<int>(Level::kError));
}

spdlog::level::level_enum spdlog_level(Level level) {
  constexpr spdlog::level::level_enum kLevels[] = {spdlog::level::debug, spdlog::level::info,
                                                   spdlog::level::warn, spdlog::level::err};
  return kLevels[static_cast<size_t>(level)];
}

}  // namespace

void set_filter(std::string_view directives) {
  std::vector<Directive> parsed;
  for (std::string_view part : split(directives, ',')) {
    if (trim(part).empty()) continue;
    if (auto directive = parse_directive(trim(part))) {
      parsed.push_back(*std::move(directive));
    } else {
      logger().warn(
          "log filter \"{}\" is not understood: take debug, info, warn, error or module=level",
          part);
    }
  }
  std::lock_guard lock(settings().mutex);
  settings().directives = std::move(parsed);
}

void show_modules(bool show) {
  std::lock_guard lock(settings().mutex);
  settings().show_modules = show;
}

void write(Level level, std::string_view module, std::string_view text) {
  std::lock_guard lock(settings().mutex);
  if (!is_wanted(level, module)) return;
  if (settings().show_modules) {
    logger().log(spdlog_level(level), "{}{}: {}", kLibrary, module, text);
  } else {
    logger().log(spdlog_level(level), "{}", text);
  }
}

}  // namespace torvane::log
