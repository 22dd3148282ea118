#include "project/default_gpu.h"

#include <gtest/gtest.h>

namespace torvane::project {
namespace {

using process::GpuSelection;
using enum process::SelectionConfidence;
using enum process::BrushDeviceKind;

TEST(DefaultGpu, FollowsTheCardsThatAreThere) {
  const process::GpuDeviceList cards{
      .devices = {{.local_device_id = "a"},
                  {.local_device_id = "b", .selection_confidence = kPciIdentity}}};
  const GpuSelection b{"b", kDiscreteGpu, kPciIdentity};
  const struct {
    HardwareSettings before, after;
  } cases[] = {
      {{b, false}, {b, false}},
      {{GpuSelection{"b", kDiscreteGpu, kOrdered}, false}, {b, false}},
      {{GpuSelection{"b", kIntegratedGpu, kPciIdentity}, false}, {{}, true}},
      {{GpuSelection{"c", kDiscreteGpu, kPciIdentity}, true}, {{}, true}},
      {{{}, false}, {{}, true}},
      {{{}, true}, {{}, true}},
  };
  for (const auto& [before, after] : cases) {
    HardwareSettings settings = before;
    EXPECT_EQ(reconcile_default_gpu(settings, cards), !(before == after));
    EXPECT_TRUE(settings == after);
  }

  HardwareSettings settings{GpuSelection{"late", kDiscreteGpu, kPciIdentity}, false};
  EXPECT_FALSE(reconcile_default_gpu(settings, {.devices = cards.devices, .refused = {"late"}}));
  EXPECT_TRUE(settings.default_gpu) << "a card that is refused for now";
}

TEST(DefaultGpu, TheProcessorIsNoReasonToAsk) {
  using process::TrainerGpuDevice;
  const TrainerGpuDevice one{.local_device_id = "one", .recommended = true},
      two{.local_device_id = "two"},
      processor{.local_device_id = "cpu", .device_kind = kIntegratedGpu, .driver = "cpu"};
  const GpuSelection other{"two", kDiscreteGpu}, slow{"cpu", kIntegratedGpu};
  const struct {
    std::vector<TrainerGpuDevice> devices;
    HardwareSettings settings;
    std::string card;
  } cases[] = {
      {{processor}, {}, "cpu"},
      {{one, processor}, {}, "one"},
      {{one, processor}, {slow, true}, "cpu"},
      {{one, two, processor}, {}, ""},
      {{one, two, processor}, {other, true}, ""},
      {{one, two, processor}, {other, false}, "two"},
  };
  for (const auto& [devices, settings, expected] : cases) {
    const process::GpuDeviceList cards{devices, {}, {}};
    const TrainerGpuDevice* card = settled_card(settings, cards);
    EXPECT_EQ(card ? card->local_device_id : "", expected);
  }
}

}  // namespace
}  // namespace torvane::project
