#include "activity/safe_message.h"

#include <gtest/gtest.h>

namespace torvane::activity {
namespace {

TEST(SafeMessages, AreClosedSentencesWithTheEventsOwnNumbers) {
  using Count = std::optional<uint64_t>;
  struct Case {
    const char* message;
    Count current, total;
    bool safe;
  };
  const Case cases[] = {
      {"正在还原拍摄场景（3/10）", 3, 10, true},
      {"正在还原拍摄场景（3/10）", {}, {}, true},
      {"正在还原拍摄场景（3/10）", 4, 10, false},
      {"正在还原拍摄场景（3/10）", {}, 10, false},
      {"正在还原拍摄场景（11/10）", {}, {}, false},
      {"正在还原拍摄场景（3/10） /home/ann", {}, {}, false},
      {"正在生成高斯泼溅（1,234/5,000）", 1234, 5000, true},
      {"正在生成高斯泼溅（1,23/5）", {}, {}, false},
      {"正在生成高斯泼溅（,123/500）", {}, {}, false},
      {"正在准备训练图片：全景图片 2/4，六面图片 12/24", 12, 24, true},
      {"正在准备训练图片：全景图片 2/4，六面图片 13/24", 12, 24, false},
      {"正在准备训练图片", {}, {}, true},
      {"特征提取。此步骤可能耗时较长，请耐心等待", {}, {}, true},
      {"reading /home/ann/garden.mp4", {}, {}, false},
      {"", {}, {}, false},
  };
  for (const auto& [message, current, total, safe] : cases) {
    PipelineEvent event = {
        .kind = EventKind::kProgress, .message = message, .current = current, .total = total};
    const auto shown = safe_activity_message(event);
    EXPECT_EQ(shown, safe ? std::optional<std::string>(message) : std::nullopt) << message;
    event.kind = EventKind::kHeartbeat;
    EXPECT_FALSE(safe_activity_message(event));
  }
}

TEST(SafeMessages, TellHowFarPicturesWereLookedAt) {
  PipelineEvent event = {.kind = EventKind::kProgress,
                         .stage = PipelineStage::kExtractingFeatures,
                         .message = "正在分析画面（12/40）",
                         .current = 12,
                         .total = 40};
  EXPECT_EQ(safe_activity_message(event), event.message);
  event.substage = "images";
  EXPECT_EQ(safe_activity_message(event), event.message);
  event.substage = "trainingPreparation";
  EXPECT_FALSE(safe_activity_message(event));
}

TEST(SafeMessages, TellOfBridgesWhoseNumbersAddUp) {
  PipelineEvent event = {
      .kind = EventKind::kLog,
      .stage = PipelineStage::kValidatingReconstruction,
      .message =
          "Bridge Backfill 已触发：初始注册=30/40（75.0%），剩余预算=20，补帧=12，"
          "内部桥接=10，边缘延伸=2"};
  EXPECT_EQ(safe_activity_message(event), event.message);
  event.stage = PipelineStage::kMatching;
  EXPECT_FALSE(safe_activity_message(event));
  event.stage = PipelineStage::kValidatingReconstruction;
  event.message.replace(event.message.find("75.0"), 4, "76.0");
  EXPECT_FALSE(safe_activity_message(event));
}

}  // namespace
}  // namespace torvane::activity
