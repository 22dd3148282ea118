#include "pipeline/run/readiness.h"

#include <gmock/gmock.h>

#include "engines/graphics_cards/gpu_selection.h"
#include "engines/scripted_engines.h"
#include "project/app_settings.h"

namespace torvane::pipeline {
namespace {

using process::BrushDeviceKind;
using process::GpuSelection;
using testing::HasSubstr;

class Readiness : public engines::ScriptedEngines {
 protected:
  Readiness() {
    ready_engines();
    run.progress = [&](const process::StepProgress& step) { told.push_back(step); };
  }
  Result<RunHardware> resolve(const std::optional<GpuSelection>& selection = {},
                              LostCard lost = LostCard::kRefuse) {
    return resolve_gpu_selection(engines, selection, lost, run);
  }
  void list_cards(const std::vector<std::string>& names) {
    std::vector<std::string> adapters;
    for (const std::string& name : names)
      adapters.push_back(
          fmt::format("AdapterInfo {{ name: \"{}\", device_type: DiscreteGpu }}", name));
    trainer("brush-cli 1.0.0", kTrainerHelp, join(adapters, ", "));
  }

  process::RunContext run;
  std::vector<process::StepProgress> told;
};

TEST_F(Readiness, WithoutAChoiceNobodyIsAsked) {
  const auto only = resolve();
  ASSERT_TRUE(only) << only.error().text();
  EXPECT_EQ(only->plan.device_name, "Card A");
  EXPECT_EQ(only->plan.colmap_backend, process::ColmapBackend::kGpu);
  EXPECT_EQ(only->plan.brush_total_memory_mb, 24564U);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].acceleration, only->acceleration);

  list_cards({"Card A", "Card B"});
  const auto best = resolve();
  ASSERT_TRUE(best) << best.error().text();
  EXPECT_EQ(best->plan.device_name, "Card A");
  const auto cards = engines::detect_gpu_adapters(engines, true, {});
  ASSERT_TRUE(cards) << cards.error().text();
  ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.hardware = {engines::gpu_selection_for_device(cards->devices.at(1)), false};
    return true;
  }));
  EXPECT_EQ(resolve()->plan.device_name, "Card B");
}

TEST_F(Readiness, TheChosenCardMustStillBeThere) {
  const auto cards = engines::detect_gpu_adapters(engines, true, {});
  ASSERT_TRUE(cards) << cards.error().text();
  GpuSelection selection = engines::gpu_selection_for_device(cards->devices.at(0));
  const auto hardware = resolve(selection);
  ASSERT_TRUE(hardware) << hardware.error().text();
  EXPECT_EQ(hardware->plan.device_name, "Card A");
  EXPECT_EQ(hardware->plan.brush_device, "DiscreteGpu(0)");
  EXPECT_EQ(hardware->plan.colmap_backend, process::ColmapBackend::kGpu);
  EXPECT_EQ(hardware->plan.ba_backend, process::BaBackendEligibility::kCasparEligible);
  EXPECT_THAT(hardware->plan.device_summary,
              HasSubstr("已启用 Card A（驱动 581.15，Compute Capability 8.9）"));

  selection.device_kind = BrushDeviceKind::kIntegratedGpu;
  EXPECT_EQ(resolve(selection).error().detail(), "GPU_SELECTION_CHANGED");
  selection.local_device_id = "gpu-gone";
  EXPECT_EQ(resolve(selection).error().detail(), "GPU_SELECTION_UNAVAILABLE");

  const auto usual = resolve(selection, LostCard::kReplace);
  ASSERT_TRUE(usual) << usual.error().text();
  EXPECT_EQ(usual->plan.device_name, "Card A");
  EXPECT_EQ(usual->plan.selection.local_device_id, cards->devices[0].local_device_id);
}

// What was seen of the machine a minute ago doesn't count.
TEST_F(Readiness, ACardThatWasJustTakenOutIsMissed) {
  const auto card = engines::detect_gpu_adapters(engines, true, {})->devices.at(0);
  list_cards({"Card B"});
  const auto selection = engines::gpu_selection_for_device(card);
  EXPECT_EQ(resolve(selection).error().detail(), "GPU_SELECTION_UNAVAILABLE");
  EXPECT_EQ(resolve(selection, LostCard::kReplace)->plan.device_name, "Card B");
}

TEST_F(Readiness, TheFirstEngineThatFailsIsNamed) {
  colmap("COLMAP 3.9", "");
  const Error cannot_start = resolve().error();
  EXPECT_EQ(cannot_start.kind(), Error::Kind::kEngineStart);
  EXPECT_THAT(cannot_start.detail(), HasSubstr("COLMAP"));
  std::filesystem::remove(engines.ffmpeg);
  const Error missing = resolve().error();
  EXPECT_EQ(missing.kind(), Error::Kind::kEngineMissing);
  EXPECT_EQ(missing.detail(), "FFmpeg");
}

}  // namespace
}  // namespace torvane::pipeline
