#include "engines/brush/output.h"

#include <gmock/gmock.h>

#include "engines/brush/runtime_observer.h"
#include "json/json.h"

namespace torvane::engines {
namespace {

using namespace std::chrono_literals;

TEST(BrushOutput, CountsSplats) {
  const std::pair<const char*, std::optional<SplatCount>> cases[] = {
      {"[12:00] Refine iter 3000, 1250000 splats", {{3000, 1'250'000}}},
      {"Refine iter +200, 5 splats, 1 pruned", {{200, 5}}},
      {"Initial splats initialized in 0.12s: 60 splats", {{std::nullopt, 60}}},
      {"Refine iter x, 5 splats", {}},
      {"Refine iter 200, many splats", {}},
      {"Refine iter 200, 99999999999999999999 splats", {}},
      {"Refine iter 200", {}},
      {"1250000 splats", {}}};
  for (const auto& [line, count] : cases) EXPECT_EQ(parse_splat_count_line(line), count) << line;
}

TEST(BrushOutput, NamesTheCard) {
  constexpr std::string_view kStart = "Created wgpu compute server on device AdapterInfo";
  const auto name = [&](std::string_view rest) {
    const std::string line = fmt::format("INFO {}{}", kStart, rest);
    return std::string(parse_trainer_device_line(line).value_or("none"));
  };
  EXPECT_EQ(name(" { name: \"Card A\", vendor: 1 }"), "Card A");
  EXPECT_EQ(name(""), "none");
  EXPECT_EQ(name(" { name: \"Card"), "none");
  EXPECT_FALSE(parse_trainer_device_line("adapters [AdapterInfo { name: \"Card A\" }]"));
}

TEST(BrushOutput, TellsPhases) {
  activity::EngineRuntimeState state;
  const std::pair<const char*, const char*> lines[] = {
      {"GPU initialization started", "gpuInitialization"},
      {"GPU initialization completed: backend=Vulkan device=Card A type=DiscreteGpu "
       "driver_info=581.15",
       "loading"},
      {"Initial splat initialization started now", "loading"},
      {"Initial splat initialization started", "splatInitialization"},
      {"Trainer preparation started", "trainerPreparation"},
      {"Start training loop", "training"},
      {"LOD 1", "training"},
      {"LOD 1: Decimating", "lodPreparation"},
      {"First training step started", "training"},
      {"Running evaluation for iteration 1000", "evaluation"},
      {"PSNR 27.5, ssim 0.91 after 12s", "evaluation"},
      {"Training progress: iteration=1001 total=3000 lod=0", "training"},
      {"Export started: final.ply.tmp", "exporting"},
      {"Export failed after 3 attempts", "training"},
      {"Training loop completed", "finishing"}};
  for (const auto& [line, phase] : lines) {
    read_trainer_line(state, line, {});
    EXPECT_EQ(state.snapshot.phase, phase) << line;
  }
  EXPECT_EQ(state.snapshot.backend, "Vulkan");
  EXPECT_EQ(state.snapshot.device, "Card A");
  EXPECT_EQ(state.snapshot.config["device_driver_version"], "581.15");
  read_trainer_line(state,
                    "Created wgpu compute server on device AdapterInfo { name: \"Card A\", "
                    "memory_mib: 8192, number: 0 }",
                    {});
  EXPECT_EQ(state.snapshot.config["device_total_memory_mb"], "8192");
  EXPECT_EQ(state.snapshot.training->psnr, 27.5);
  EXPECT_EQ(state.snapshot.training->ssim, 0.91);
}

TEST(BrushOutput, TellsSpeedFromOneReportToTheNext) {
  activity::EngineRuntimeState state;
  const activity::Instant start{};
  const auto speed = [&](std::string_view line, std::chrono::milliseconds at) {
    read_trainer_line(state, line, start + at);
    const auto& training = *state.snapshot.training;
    return std::pair(training.steps_per_second.value_or(0), training.remaining_seconds.value_or(0));
  };
  read_trainer_line(state, "Training config: total_iters=2000 start_iter=100 sh_degree=3", start);
  read_trainer_line(state, "Start training loop", start);
  EXPECT_EQ(state.snapshot.config["sh_degree"], "3");
  EXPECT_EQ(speed("Training progress: iteration=200 lod=0", 0ms), std::pair(0., 0.));
  EXPECT_EQ(speed("Training progress: iteration=400 lod=0", 2s), std::pair(100., 16.));
  EXPECT_EQ(speed("Training progress: iteration=500 lod=1", 3s), std::pair(0., 0.));
  EXPECT_EQ(speed("Training progress: iteration=600 lod=1", 13'001ms), std::pair(0., 0.));
  EXPECT_EQ(speed("Training progress: iteration=600 lod=1", 14s), std::pair(0., 0.));
  EXPECT_EQ(state.snapshot.training->start_iter, 100U);
}

TEST(RuntimeObserver, KeepsTheLivePicture) {
  std::vector<activity::RuntimeSnapshot> pictures;
  const auto observer = observe_runtime(
      PipelineEngine::kBrush,
      [&](const activity::RuntimeSnapshot& picture) { pictures.push_back(picture); });
  const auto say = [&](std::string line) {
    observer(process::OutputLine{std::move(line), platform::Stream::kOutput});
  };
  observer(process::Started{7});
  say("Created wgpu compute server on device AdapterInfo { name: \"Card A\" }");
  say("Refine iter 200, 1250 splats");
  EXPECT_EQ(pictures.size(), 1U);
  say("Start training loop");
  observer(process::ProcessResources{.process_id = 8});
  EXPECT_EQ(pictures.size(), 2U);
  observer(process::ProcessResources{.process_id = 7,
                                     .gpus = {{.name = "Card B", .memory_total_mib = 1},
                                              {.name = "Card A", .memory_total_mib = 24564}}});
  observer(process::Exited{"brush_app", 0});

  ASSERT_EQ(pictures.size(), 4U);
  EXPECT_EQ(pictures[0].phase, "running");
  EXPECT_EQ(pictures[1].phase, "training");
  EXPECT_EQ(pictures[1].training->splat_count, 1250U);
  EXPECT_EQ(pictures[2].config.at("device_total_memory_mb"), "24564");
  EXPECT_EQ(pictures[3].process_id, 7U);
  EXPECT_EQ(pictures[3].phase, "stopped");
}

}  // namespace
}  // namespace torvane::engines
