#include "trainer/card/apart.h"

#include <unistd.h>

#include <csignal>

#include "gmock/gmock.h"
#include "gtest/gtest.h"

namespace trainer::card {
namespace {

using namespace std::chrono_literals;

TEST(Apart, ADriverThatBreaksTakesNothingAway) {
  const std::string bytes(1 << 20, '\n');
  const auto crash = [] {
    std::signal(SIGSEGV, SIG_DFL);
    raise(SIGSEGV);
    return std::string("?");
  };
  const auto leave = []() -> std::string { _exit(0); };
  const auto hang = []() -> std::string {
    while (true) pause();
  };
  EXPECT_THAT(ask_apart({crash, [&] { return bytes; }, leave}, 10min),
              testing::ElementsAre(std::unexpected(Silence::kCrashed), bytes,
                                   std::unexpected(Silence::kCrashed)));
  EXPECT_THAT(ask_apart({hang}, 10ms), testing::ElementsAre(std::unexpected(Silence::kNoAnswer)));
}

}  // namespace
}  // namespace trainer::card
