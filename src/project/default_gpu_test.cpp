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
}

}  // namespace
}  // namespace torvane::project
