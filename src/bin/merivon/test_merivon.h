// For tests: the console program as a user runs it.
#pragma once

#include <gtest/gtest.h>

#include <source_location>

#include "process/engine_process.h"

namespace torvane {

struct Outcome {
  int status;  // 128 and the signal when one ended it, as shells tell it
  std::string output, errors;
};

inline Outcome run_merivon(std::vector<std::string> arguments, const Path& folder,
                           std::vector<std::pair<std::string, std::string>> environment = {},
                           process::ProcessObserver observer = {}) {
  process::RunContext run;
  const auto ran = process::run_engine_process({.executable = MERIVON,
                                                .arguments = std::move(arguments),
                                                .environment = std::move(environment),
                                                .working_directory = folder,
                                                .observer = std::move(observer)},
                                               run);
  if (!ran) return {-1, "", ran.error().text()};
  const int status = ran->termination.exit_code.value_or(128 + ran->termination.signal.value_or(0));
  return {status, ran->standard_output, ran->standard_error};
}

// What a person reads who types this.
inline std::string read_in_terminal(const std::string& arguments, const Path& folder,
                                    std::vector<std::pair<std::string, std::string>> environment = {
                                        {"LC_ALL", "en_GB.UTF-8"}}) {
  environment.emplace_back("SHELL", "/bin/sh");
  process::RunContext run;
  const auto ran = process::run_engine_process(
      {.executable = "/usr/bin/script",
       .arguments = {"-qec", fmt::format("'{}' {}", MERIVON, arguments), "/dev/null"},
       .environment = std::move(environment),
       .working_directory = folder},
      run);
  if (!ran) return ran.error().text();
  std::string text = ran->standard_output;
  std::erase(text, '\r');
  return text;
}

void wait_until(auto condition, std::source_location caller = std::source_location::current()) {
  using namespace std::chrono_literals;
  for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(condition()) << "in line " << caller.line();
}

}  // namespace torvane
