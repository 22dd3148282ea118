#include "process/hardware.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/json.h"

namespace torvane::process {
namespace {

using testing::HasSubstr;

TEST(Hardware, ChoiceOfACard) {
  const auto selection =
      *json::read<GpuSelection>(R"(["gpu-2d711642b726b044","discreteGpu","pciIdentity"])");
  EXPECT_EQ(*json::compact_text(selection),
            R"({"localDeviceId":"gpu-2d711642b726b044","deviceKind":"discreteGpu",)"
            R"("selectionConfidence":"pciIdentity"})");
  EXPECT_FALSE(json::read<GpuSelection>(R"(["gpu-1","discreteGpu"])"));
  EXPECT_THAT(json::read<GpuSelection>(R"(["gpu-1","DiscreteGpu","ordered"])").error().detail(),
              HasSubstr("unknown variant `DiscreteGpu`"));
}

TEST(Hardware, PlanOfARun) {
  const std::string text =
      R"({"selection":{"localDeviceId":"gpu-1","deviceKind":"integratedGpu",)"
      R"("selectionConfidence":"ordered"},"deviceName":"A","deviceVendor":"AMD",)"
      R"("brushDevice":"integrated","brushTotalMemoryMb":null,"colmapBackend":"cpu",)"
      R"("colmapGpuIndex":null,"baBackend":"casparEligible","deviceSummary":"A",)"
      R"("selectionConfidence":"ordered"})";
  const auto plan = *json::read<ResolvedHardwarePlan>(text);
  EXPECT_EQ(*json::compact_text(plan), text);

  std::string shorter = text;
  shorter.erase(shorter.find(R"("deviceSummary":"A",)"), 20);
  EXPECT_THAT(json::read<ResolvedHardwarePlan>(shorter).error().detail(),
              HasSubstr("missing field `deviceSummary`"));
}

TEST(Hardware, AccelerationStatus) {
  const auto status = *json::read<ColmapAccelerationStatus>(
      R"({"backend":"cpu","detectionState":"unavailable","reasonCode":"noNvidiaGpu","reason":"-",)"
      R"("requirements":{"minimumDriverVersion":"580.00","minimumComputeCapability":"7.5"}})");
  EXPECT_EQ(
      *json::compact_text(status),
      R"({"backend":"cpu","detectionState":"unavailable","reasonCode":"noNvidiaGpu","reason":"-",)"
      R"("device":null,)"
      R"("requirements":{"minimumDriverVersion":"580.00","minimumComputeCapability":"7.5"},)"
      R"("detectedNvidiaDeviceCount":0})");
  EXPECT_EQ(*json::compact_text(GpuDeviceInfo{1, "B", "581.15", "8.9", {}}),
            R"({"index":1,"name":"B","driverVersion":"581.15","computeCapability":"8.9"})");
}

}  // namespace
}  // namespace torvane::process
