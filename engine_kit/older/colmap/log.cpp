#include "log.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "base/numbers.h"
#include "base/text.h"

namespace colmap {
namespace {

// Figures of the solver and counts of small steps.
bool is_detail(std::string_view text) {
  constexpr std::string_view kStarts[] = {"iter ",
                                          "Bundle adjustment report",
                                          "Pose refinement report",
                                          "=> Filtered images",
                                          "---",
                                          "Residuals :",
                                          "Parameters :",
                                          "Iterations :",
                                          "Time :",
                                          "Initial cost :",
                                          "Final cost :",
                                          "Termination :"};
  return text.empty() || (text[0] >= '0' && text[0] <= '9') ||
         (text.starts_with("=> ") && text.contains(" observations: ")) ||
         std::ranges::any_of(kStarts,
                             [&](std::string_view start) { return text.starts_with(start); });
}

// "E1231 13:22:40.911602 17515 file.cc:1] ...": already in the form of a log.
bool is_log_line(std::string_view text) {
  return text.size() > 2 && std::string_view("IWEF").contains(text[0]) && text[1] >= '0' &&
         text[1] <= '9';
}

// "Registering image #7 (3)" counts the image itself; 4.2 tells how many there were before it.
std::string registration(std::string_view text) {
  const size_t open = text.rfind('('), close = text.rfind(')');
  const auto count = open < close && close != text.npos
                         ? torvane::parse_number<int>(text.substr(open + 1, close - open - 1))
                         : std::nullopt;
  if (!count) return std::string(text);
  return fmt::format("{}(num_reg_frames={})", text.substr(0, open), *count - 1);
}

std::string heading(std::string_view text) {
  constexpr std::string_view kFirstPair = "Initializing with image pair";
  if (text.starts_with(kFirstPair))
    return fmt::format("Registering initial image pair{}", text.substr(kFirstPair.size()));
  if (text.starts_with("Registering image #")) return registration(text);
  if (text == "Retriangulation") return "Retriangulation and Global bundle adjustment";
  return std::string(text);
}

std::string event(std::string_view text) {
  constexpr std::string_view kMatching = "Matching ";
  if (text.starts_with(kMatching))
    return fmt::format("Processing {}", text.substr(kMatching.size()));
  return std::string(text);
}

}  // namespace

void log(Severity severity, std::string_view text) {
  const auto now =
      std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
  const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
  const std::string line = fmt::format("{}{:%Y%m%d %H:%M:%S}.{:06} {} colmap.cc:1] {}\n",
                                       "IWE"[static_cast<int>(severity)], fmt::localtime(seconds),
                                       now.time_since_epoch().count() % 1'000'000, getpid(), text);
  constexpr std::string_view kColours[] = {"", "\x1b[0;33m", "\x1b[0;31m"};
  const std::string_view colour = kColours[static_cast<int>(severity)];
  fmt::print(stderr, "{}{}{}", colour, line, colour.empty() ? "" : "\x1b[m");
}

void Translator::operator()(std::string_view line) {
  const std::string_view text = torvane::trim(line);
  constexpr std::string_view kError = "ERROR: ", kWarning = "WARNING: ";
  if (text.starts_with("======")) {
    in_heading_ = !in_heading_;
  } else if (in_heading_) {
    log(Severity::kInfo, heading(text));
  } else if (text == "ERROR: failed to create sparse model") {
    log(Severity::kError, "Failed to create any sparse model");
  } else if (text.starts_with(kError)) {
    log(Severity::kError, text.substr(kError.size()));
  } else if (text.starts_with(kWarning)) {
    log(Severity::kWarning, text.substr(kWarning.size()));
  } else if (is_log_line(text)) {
    fmt::print(stderr, "{}\n", text);
  } else if (!is_detail(text)) {
    log(Severity::kInfo, event(line));
  }
}

}  // namespace colmap
