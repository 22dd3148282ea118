#include <gmock/gmock.h>

#include "commands/test_program.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;

TEST(ProgramWithoutAddresses, OffersNothingAndAsksNobody) {
  TestProgram program;
  const std::string failure = R"({"failureId":"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f"})";
  EXPECT_EQ(program.call("get_program_info").body,
            R"({"version":"0.9.1","checksForUpdates":false})");
  EXPECT_EQ(program.call("check_app_update", R"({"force":null})").body,
            R"({"code":"unavailable"})");
  EXPECT_THAT(program.call("initialize_telemetry").body,
              HasSubstr(R"("deliveryStatus":"notConfigured")"));
  EXPECT_EQ(program.call("offers_error_report", failure).body, "false");
  EXPECT_EQ(program.call("prepare_error_report", failure).body,
            R"({"code":"report_expired",)"
            R"("message":"This report is not available in the current app session."})");
}

}  // namespace
}  // namespace torvane::commands
