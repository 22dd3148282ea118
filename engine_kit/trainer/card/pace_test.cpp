#include "trainer/card/pace.h"

#include "gtest/gtest.h"

namespace trainer::card {
namespace {

TEST(Pace, KeepsCardsOfEverySpeedBusyAndTheDesktopAlive) {
  constexpr uint32_t kTiles = 8160;
  for (const double seconds_each : {1e-7, 1e-6, 1e-5, 1e-4, 1e-3, 0.01}) {
    Pace pace(1024);
    for (int i = 0; i < 2000; ++i) {
      const uint32_t groups = std::min(pace.groups(), kTiles);
      // Every tenth one has more to do.
      const double seconds = seconds_each * groups * (i % 10 == 0 ? 2 : 1);
      if (i > 100) {
        ASSERT_LT(seconds, 0.05) << seconds_each << " s, submission " << i;
      }
      pace.learn(groups, seconds);
    }
    EXPECT_GT(std::min(pace.groups(), kTiles) * seconds_each,
              std::min(0.004, kTiles * seconds_each * 0.99))
        << seconds_each;
  }
}

}  // namespace
}  // namespace trainer::card
