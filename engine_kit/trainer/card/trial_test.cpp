#include "trainer/card/trial.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/test_card.h"

namespace trainer::card {
namespace {

TEST(Trial, TellsWhetherACardComputesRight) {
  TestCard card;
  EXPECT_TRUE(TestCard::must(computes_right(card.device())));
  // One that leaves out some of the work.
  const auto dispatch = vkCmdDispatchIndirect;
  vkCmdDispatchIndirect = [](VkCommandBuffer, VkBuffer, VkDeviceSize) {};
  EXPECT_FALSE(TestCard::must(computes_right(card.device())));
  vkCmdDispatchIndirect = dispatch;
}

TEST(Trial, WaitsUntilACardIsAwake) {
  struct Case {
    double asleep, awake, waking;  // seconds of a step, and until the clock has risen
    double measured, most;         // and the time that may take
  };
  for (const auto& [asleep, awake, waking, measured, most] : {Case{0.01, 0.002, 0.25, 0.002, 0.4},
                                                              {0.002, 0.002, 0, 0.002, 0.15},
                                                              {0.01, 0.001, 2, 0.0078, 0.51},
                                                              {3, 3, 0, 3, 3}}) {
    double now = 100;
    const auto step = [&]() -> Result<double> {
      const double risen = waking > 0 ? std::min((now - 100) / waking, 1.) : 1;
      const double seconds = std::lerp(asleep, awake, risen);
      now += seconds;
      return seconds;
    };
    EXPECT_NEAR(TestCard::must(time_awake(step, [&] { return now; })), measured, measured / 20);
    EXPECT_LE(now - 100, most);
  }
}

}  // namespace
}  // namespace trainer::card
