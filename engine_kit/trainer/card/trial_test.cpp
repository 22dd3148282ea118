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

}  // namespace
}  // namespace trainer::card
