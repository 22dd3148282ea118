#include "base/log.h"

#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>

#include <cstdlib>

namespace torvane::log {
namespace {

spdlog::logger& logger() {
  static spdlog::logger instance = [] {
    const char* no_color = std::getenv("NO_COLOR");
    const auto mode =
        no_color && *no_color ? spdlog::color_mode::never : spdlog::color_mode::automatic;
    spdlog::logger made("torvane", std::make_shared<spdlog::sinks::stderr_color_sink_mt>(mode));
    made.set_pattern("%Y-%m-%dT%H:%M:%S.%eZ %^%l%$ %v", spdlog::pattern_time_type::utc);
    return made;
  }();
  return instance;
}

spdlog::level::level_enum spdlog_level(Level level) {
  constexpr spdlog::level::level_enum kLevels[] = {spdlog::level::debug, spdlog::level::info,
                                                   spdlog::level::warn, spdlog::level::err};
  return kLevels[static_cast<size_t>(level)];
}

}  // namespace

void set_level(Level level) { logger().set_level(spdlog_level(level)); }

void write(Level level, std::string_view module, std::string_view text) {
  logger().log(spdlog_level(level), "torvane_lib::{}: {}", module, text);
}

}  // namespace torvane::log
