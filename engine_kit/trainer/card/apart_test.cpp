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
  EXPECT_TRUE(ask_apart([&] { return bytes; }, 10min) == bytes);
  const auto crash = [] {
    std::signal(SIGSEGV, SIG_DFL);
    raise(SIGSEGV);
    return std::string("?");
  };
  EXPECT_EQ(ask_apart(crash, 10min).error(), Silence::kCrashed);
  const auto leave = []() -> std::string { _exit(0); };
  EXPECT_EQ(ask_apart(leave, 10min).error(), Silence::kCrashed);
  const auto hang = []() -> std::string {
    while (true) pause();
  };
  EXPECT_EQ(ask_apart(hang, 10ms).error(), Silence::kNoAnswer);
}

}  // namespace
}  // namespace trainer::card
