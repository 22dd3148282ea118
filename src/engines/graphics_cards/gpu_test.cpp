#include <gmock/gmock.h>

#include "base/failure_name.h"
#include "base/threads.h"
#include "engines/graphics_cards/acceleration.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "engines/scripted_engines.h"

namespace torvane::engines {
namespace {

using namespace std::chrono_literals;
using process::BrushDeviceKind;
using process::ColmapAccelerationStatus;
using process::ColmapBackend;
using process::GpuDetectionState;
using process::GpuDeviceInfo;
using process::SelectionConfidence;
using testing::StartsWith;
using Mode = GpuDetectionMode;
using Reason = process::AccelerationReasonCode;

const process::AccelerationRequirements kMinimum{"580.00", "7.5"};

TEST(NvidiaSmiOutput, IsReadWholeOrNotAtAll) {
  const auto devices = *parse_nvidia_smi_csv("\n0, Card A, B, 581.15, 8.9, 24564\r\n1,C,1,2,[N/A]");
  EXPECT_EQ(devices[0], (GpuDeviceInfo{0, "Card A, B", "581.15", "8.9", 24564}));
  EXPECT_FALSE(devices[1].total_memory_mb);
  EXPECT_EQ(parse_nvidia_smi_csv("0, A, 581.15, 8.9, 24564\n1, A, 581.15, 8.9").error(),
            NvidiaSmiFailure::kInvalidOutput);
  EXPECT_EQ(parse_nvidia_smi_csv("x, A, 581.15, 8.9, 24564").error(),
            NvidiaSmiFailure::kInvalidOutput);
  EXPECT_EQ(parse_nvidia_smi_csv(" \n").error(), NvidiaSmiFailure::kNoGpu);
}

TEST(Acceleration, TakesTheBestCardOrSaysWhyNot) {
  const struct {
    const char* cards;
    Reason reason;
    uint32_t card;
    const char* text;
  } cases[] = {
      {"0,A,576.02,8.9,1\n1,B,581.15,8.9,1", Reason::kGpuReady, 1,
       "已启用 B（驱动 581.15，Compute Capability 8.9）"},
      {"2,A,580,8.6,1\n1,B,580,8.9,1\n0,C,580,8.9,1", Reason::kGpuReady, 0,
       "已启用 C（驱动 580，Compute Capability 8.9）"},
      {"0,A,581.15,6.1,1\n1,B,581.15,7.0,1", Reason::kComputeCapabilityTooLow, 1,
       "B 的 Compute Capability 7.0 低于最低要求 7.5，已使用 CPU"},
      {"0,A,500,8,1\n1,B,581.15,?,1", Reason::kComputeCapabilityUnknown, 1,
       "无法读取 B 的 Compute Capability，已使用 CPU"},
      {"0,A,500,8,1\n1,B,579.99,8,1", Reason::kDriverTooOld, 1,
       "NVIDIA 驱动 579.99 低于最低要求 580.00，已使用 CPU"},
      {"0,A,?,8,1", Reason::kDriverVersionUnknown, 0, "无法读取 NVIDIA 驱动版本，已使用 CPU"},
  };
  for (const auto& [cards, reason, card, text] : cases) {
    const auto devices = *parse_nvidia_smi_csv(cards);
    const auto status = validate_acceleration_requirement(devices, kMinimum);
    const bool ready = reason == Reason::kGpuReady;
    EXPECT_EQ(status.reason_code, reason);
    EXPECT_EQ(status.device->index, card) << text;
    EXPECT_EQ(status.reason, text);
    EXPECT_EQ(status.backend, ready ? ColmapBackend::kGpu : ColmapBackend::kCpu);
    EXPECT_EQ(status.detected_nvidia_device_count, ready ? devices.size() : 0);
  }
}

class Gpus : public ScriptedEngines {
 protected:
  ColmapAccelerationStatus detect(Mode mode) { return detect_acceleration(kMinimum, mode, {}); }
};

TEST_F(Gpus, AGoodAnswerIsRemembered) {
  nvidia_cards("0, Card A, 581.15, 8.9, 24564");
  EXPECT_EQ(detect(Mode::kForceFresh).reason_code, Reason::kGpuReady);
  nvidia_smi("echo busy; exit 1");
  calls("");
  EXPECT_EQ(detect(Mode::kUseCache).reason_code, Reason::kGpuReady);
  EXPECT_EQ(calls("nvidia-smi"), 0u);

  const auto kept = detect(Mode::kSingleAttempt);
  EXPECT_EQ(calls("nvidia-smi"), 1u);
  EXPECT_EQ(kept.backend, ColmapBackend::kGpu);
  EXPECT_EQ(kept.detection_state, GpuDetectionState::kTemporarilyUnavailable);
  EXPECT_EQ(kept.reason,
            "NVIDIA 显卡暂时无法检测；继续显示本次运行中最近一次有效结果。NVIDIA "
            "显卡检测失败，已使用 CPU");

  const auto fresh = detect(Mode::kForceFresh);
  EXPECT_EQ(calls("nvidia-smi"), 3u);
  EXPECT_EQ(fresh.backend, ColmapBackend::kCpu);
  EXPECT_EQ(fresh.reason_code, Reason::kProbeFailed);
  nvidia_cards("");
  EXPECT_EQ(detect(Mode::kForceFresh).reason_code, Reason::kNoNvidiaGpu);
  EXPECT_EQ(calls("nvidia-smi"), 1u) << "no card is an answer";
  EXPECT_THAT(*platform::read_file(folder / "data/Merivon/engine-health.log"),
              testing::AllOf(testing::HasSubstr("attempt=1 outcome=success backend=Gpu devices=1"),
                             testing::HasSubstr("exit=1 stdout=busy  stderr="),
                             testing::HasSubstr("attempt=3 outcome=Failed")));
}

TEST(TrainerAdapters, AreFoundInItsOutput) {
  EXPECT_TRUE(parse_adapter_list("AdapterInfo { name: \"A\", device_type: DiscreteGpu }").empty());
  const auto adapters = parse_adapter_list(
      R"(error: no such device; adapters [AdapterInfo { name: "A", vendor: 4318, device: 9860,
         device_type: DiscreteGpu, device_pci_bus_id: "0000:01:00.0", driver: "NVIDIA" },
         AdapterInfo { name: "llvmpipe", device_type: Cpu },
         AdapterInfo { device_type: IntegratedGpu, vendor: 0x8086, name: "B \"x\"" },
         AdapterInfo { name: "C", device_type: DiscreteGpu, device_pci_bus_id: "0000:00:00.0" },
         AdapterInfo { name: "E", device_type: DiscreteGpu, number: 768, memory_mib: 8176 },
         AdapterInfo { name: "D", device_type: DiscreteGpu)");
  ASSERT_EQ(adapters.size(), 4u);
  EXPECT_EQ(adapters[0].pci_bus_id, "0000:01:00.0");
  EXPECT_EQ(adapters[0].vendor_id, 4318u);
  EXPECT_EQ(adapters[0].device_id, 9860u);
  EXPECT_EQ(adapters[1].name, "B \\");
  EXPECT_EQ(adapters[1].vendor_id, 0u);
  EXPECT_EQ(adapters[1].adapter_index, 0u);
  EXPECT_EQ(adapters[2].adapter_index, 1u);
  EXPECT_FALSE(adapters[2].pci_bus_id);
  EXPECT_EQ(adapters[3].adapter_index, 768u);
  EXPECT_EQ(adapters[3].memory_mib, 8176u);
}

TEST(GpuSelections, KnowACardByItsPlace) {
  const auto list = select_gpu(
      {{.name = "Intel UHD", .vendor_id = 0x8086, .kind = BrushDeviceKind::kIntegratedGpu},
       {.name = "NVIDIA GeForce RTX 4090",
        .pci_bus_id = "0000:01:00.0",
        .vendor_id = 4318,
        .device_id = 9860}},
      {{3, "NVIDIA GeForce RTX 4090", "580.97", "8.9", 24564}},
      {{3, "NVIDIA GeForce RTX 4090", "00000000:01:00.0", "GPU-1"}}, {.requirements = kMinimum});
  const auto& card = list.devices[1];
  EXPECT_EQ(card.local_device_id, "gpu-d20ee36dedb7d2db");
  EXPECT_EQ(card.selection_confidence, SelectionConfidence::kPciIdentity);
  EXPECT_EQ(card.colmap_gpu_index, 3u);
  EXPECT_EQ(card.driver, "580.97");
  EXPECT_TRUE(card.colmap_compatible);
  EXPECT_TRUE(card.recommended) << "a card of its own before one in the processor";
  EXPECT_EQ(list.devices[0].vendor, "Intel");
  EXPECT_EQ(list.devices[0].selection_confidence, SelectionConfidence::kUniqueModel);
  EXPECT_FALSE(list.devices[0].colmap_gpu_index);

  // The processor is the same, whatever cards are added.
  const auto id_of_processor = [](uint64_t index) {
    const TrainerAdapter processor{.name = "CPU", .driver = "cpu", .adapter_index = index};
    return select_gpu({processor}, {}, {}, {}).devices[0].local_device_id;
  };
  EXPECT_EQ(id_of_processor(0), id_of_processor(1));

  // So is a card that tells no place, whatever number the trainer has for it.
  const auto id_of_card = [](std::string_view number) {
    constexpr std::string_view kProcessor =
        "AdapterInfo { name: \"CPU\", device_type: IntegratedGpu, number: 0, driver: \"cpu\" }";
    const auto adapters = parse_adapter_list(
        fmt::format("adapters [{}, AdapterInfo {{ name: \"A\", device_type: IntegratedGpu{} }}",
                    kProcessor, number));
    return select_gpu(adapters, {}, {}, {}).devices[1].local_device_id;
  };
  EXPECT_EQ(id_of_card(", number: 3"), "gpu-fe3a3baba27acca5");

  // A COLMAP for the processor can't use the best card.
  const ColmapAccelerationStatus no_cuda{
      .reason_code = process::AccelerationReasonCode::kColmapCudaUnavailable,
      .requirements = kMinimum};
  const auto alone = select_gpu({{.name = "A"}}, {{0, "A", "580.97", "8.9", 24564}}, {}, no_cuda);
  EXPECT_EQ(alone.devices[0].total_memory_mb, 24564u);
  EXPECT_FALSE(alone.devices[0].colmap_compatible);
}

TEST(GpuSelections, ACardThatIsSlowerThanTheProcessorIsNotRecommended) {
  const auto recommended = [](const char* adapters) {
    const auto list = select_gpu(parse_adapter_list(adapters), {}, {}, {});
    return std::ranges::find(list.devices, list.recommended_device_id,
                             &process::TrainerGpuDevice::local_device_id)
        ->name;
  };
  EXPECT_EQ(recommended(R"(adapters [AdapterInfo { name: "UHD", device_type: IntegratedGpu },
                           AdapterInfo { name: "CPU", device_type: IntegratedGpu, driver: "cpu" })"),
            "UHD");
  EXPECT_EQ(recommended(R"(adapters [
                           AdapterInfo { name: "CPU", device_type: IntegratedGpu, driver: "cpu" },
                           AdapterInfo { name: "Old", device_type: DiscreteGpu },
                           AdapterInfo { name: "UHD", device_type: IntegratedGpu })"),
            "CPU");
}

TEST(GpuSelections, EqualCardsAreNeverMixedUp) {
  const std::string model = "NVIDIA GeForce RTX 3090";
  TrainerAdapter first{.name = model, .vendor_id = 4318, .device_id = 8708};
  TrainerAdapter second = first;
  second.adapter_index = second.place = 1;
  const std::vector<GpuDeviceInfo> devices = {{0, model, "581", "8.6", 1},
                                              {1, model, "581", "8.6", 1}};
  const std::vector<NvidiaGpuIdentity> identities = {{0, model, "00000000:01:00.0", "GPU-1"},
                                                     {1, model, "00000000:02:00.0", "GPU-2"}};
  ColmapAccelerationStatus acceleration{.device = devices[1], .requirements = kMinimum};
  auto list = select_gpu({first, second}, devices, identities, acceleration).devices;
  EXPECT_EQ(list[0].local_device_id, "gpu-820dbf8070194c18");
  EXPECT_EQ(list[1].local_device_id, "gpu-50aca8167f4e7811");
  EXPECT_EQ(list[0].colmap_gpu_index, 0u);
  EXPECT_EQ(list[1].colmap_gpu_index, 1u);
  EXPECT_EQ(list[1].selection_confidence, SelectionConfidence::kOrdered);
  EXPECT_TRUE(list[1].duplicate_model);
  EXPECT_TRUE(list[1].recommended) << "the one that COLMAP uses";

  // One of them says where it is: the other gets what is left.
  for (const char* place : {"0000:01:00.0", "0000:02:00.0"}) {
    second.pci_bus_id = place;
    list = select_gpu({first, second}, devices, identities, acceleration).devices;
    EXPECT_EQ(*list[0].colmap_gpu_index + *list[1].colmap_gpu_index, 1u) << place;
    EXPECT_EQ(list[1].selection_confidence, SelectionConfidence::kPciIdentity);
  }
}

TEST_F(Gpus, AreListedByTheTrainer) {
  const auto detect_all = [&](bool refresh) { return detect_gpu_adapters(engines, refresh, {}); };
  script(engines.brush, R"(echo "$1 $CUBECL_WGPU_DEFAULT_DEVICE $RUST_BACKTRACE" > asked
      echo 'adapters [AdapterInfo { name: "A", device_type: DiscreteGpu }]' >&2; exit 101)");
  nvidia_cards("");
  const auto list = *detect_all(true);
  EXPECT_EQ(list.recommended_device_id, list.devices.at(0).local_device_id);
  EXPECT_THAT(*platform::read_file(folder / "brush/asked"),
              testing::MatchesRegex("torvane-gpu-probe-missing-[-0-9a-f]+ "
                                    "DiscreteGpu.4294967295. 0\n"));
  script(engines.brush, "echo 'adapters [AdapterInfo { name: \"llvmpipe\", device_type: Cpu }]'");
  EXPECT_TRUE(detect_all(false)) << "remembered";
  EXPECT_TRUE(is_named(detect_all(true).error(), FailureName::kNoCard));
}

TEST_F(Gpus, KeepTheirIdWhileTheDriverGivesNoAnswer) {
  constexpr std::string_view kAdapters =
      "echo 'adapters [AdapterInfo { name: \"A\", vendor: 4318, device_type: DiscreteGpu }]'";
  constexpr std::string_view kAnswers = R"(case "$1" in
      *uuid*) echo '0, A, 00000000:01:00.0, GPU-1';;
      *) echo '0, A, 581.15, 8.9, 24564';;
    esac)";
  const auto card = [&](const EnginePaths& paths, bool refresh) {
    const auto list = detect_gpu_adapters(paths, refresh, {});
    EXPECT_EQ(list->recommended_device_id, list->devices.at(0).local_device_id);
    return list->devices.at(0);
  };
  script(engines.brush, kAdapters);
  nvidia_smi(kAnswers);
  const process::TrainerGpuDevice known = card(engines, true);
  EXPECT_EQ(known.total_memory_mb, 24564u);

  for (const char* trouble : {"exit 1", R"(case "$1" in *uuid*) exit 1;; esac
                                           echo '0, A, 581.15, 8.9, 24564')"}) {
    nvidia_smi(trouble);
    EXPECT_EQ(card(engines, true).local_device_id, known.local_device_id);
    EXPECT_EQ(card(engines, true).total_memory_mb, 24564u) << "a good list is kept";

    // Another program, which has no list yet.
    EnginePaths others = engines;
    others.brush = folder / "brush" / (trouble[0] == 'e' ? "b" : "c");
    script(others.brush, kAdapters);
    EXPECT_EQ(card(others, false).local_device_id, known.local_device_id);
    nvidia_smi(kAnswers);
    EXPECT_EQ(card(others, false).colmap_gpu_index, 0u) << "a bad list is not remembered";
  }
}

TEST_F(Gpus, ThatAnswerLateOnABusyMachineAreNotForgotten) {
  nvidia_cards("");
  script(engines.brush, R"(echo x >> asked
      [ $(wc -l < asked) -gt $(cat late) ] || {
        echo 'Not used: RefusedAdapter { name: "A", driver_info: "1", reason: NoAnswer }'
        echo 'adapters [AdapterInfo { name: "CPU", device_type: IntegratedGpu, driver: "cpu" }]'
        exit 1
      }
      echo 'adapters [AdapterInfo { name: "A", device_type: DiscreteGpu }]')");
  for (const char* late : {"2", "1"}) {
    ASSERT_TRUE(platform::write_new_file(folder / "brush/late", late));
    EXPECT_EQ(detect_gpu_adapters(engines, true, {})->devices.at(0).name,
              late[0] == '2' ? "CPU" : "A");
    EXPECT_EQ(detect_gpu_adapters(engines, false, {})->devices.at(0).name, "A");
    for (const char* name : {"late", "asked"}) std::filesystem::remove(folder / "brush" / name);
  }
}

TEST_F(Gpus, AreToldOfAsSoonAsTheirMemoryIsFull) {
  nvidia_cards("");
  for (const std::string full :
       {"", "RefusedAdapter { name: \"A\", driver_info: \"1\", reason: MemoryFull }"}) {
    script(engines.brush, fmt::format("echo '{}'; echo 'adapters [AdapterInfo {{ name: \"CPU\", "
                                      "device_type: IntegratedGpu, driver: \"cpu\" }}]'",
                                      full));
    EXPECT_EQ(detect_gpu_adapters(engines, true, {})->refused.empty(), full.empty());
  }
}

TEST_F(Gpus, WhatACancelHasCutShortIsNotRemembered) {
  script(engines.brush,
         "echo 'adapters [AdapterInfo { name: \"A\", device_type: DiscreteGpu }]'; touch answered");
  nvidia_smi("sleep 300");
  const CancelToken cancel;
  const auto canceller = start_worker([&] {
    for (int i = 0; i < 2000 && !platform::is_file(folder / "brush/answered"); ++i)
      std::this_thread::sleep_for(10ms);
    cancel.cancel();
  });
  EXPECT_TRUE(detect_gpu_adapters(engines, true, cancel).error().is_cancelled());
  nvidia_cards("0, A, 581.15, 8.9, 24564");
  EXPECT_EQ(detect_gpu_adapters(engines, false, {})->devices.at(0).colmap_gpu_index, 0u);
}

TEST_F(Gpus, ToolsThatHangAreGivenUp) {
  script(engines.brush, "sleep 300");
  nvidia_smi("trap '' TERM; sleep 300 & sleep 300");
  const auto start = std::chrono::steady_clock::now();
  Result<process::GpuDeviceList> list;
  std::jthread listing([&] { list = detect_gpu_adapters(engines, true, {}); });
  EXPECT_EQ(query_nvidia_smi({}).error(), NvidiaSmiFailure::kTimeout);
  listing.join();
  EXPECT_EQ(list.error().detail(), "GPU adapter detection timed out");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 60s);
}

TEST(TrainingGpu, HasAReason) {
  const TrainerAdapter nvidia{.name = "B", .vendor_id = 4318}, amd{.name = "A", .vendor_id = 4098};
  const TrainerAdapter intel{
      .name = "C", .vendor_id = 32902, .kind = BrushDeviceKind::kIntegratedGpu};
  const auto cards = [&](const std::vector<TrainerAdapter>& adapters, const char* driver = "581") {
    return select_gpu(adapters, {{2, "B", driver, "8.9", 24564}}, {}, {.requirements = kMinimum});
  };
  EXPECT_EQ(training_gpu_reason(process::GpuSelection(), cards({nvidia})),
            TrainingGpuReason::kExplicitUserSelection);
  using enum TrainingGpuReason;
  const std::pair<process::GpuDeviceList, TrainingGpuReason> cases[] = {
      {cards({intel, nvidia}), kSingleNvidiaDiscreteGpu},
      {cards({amd, nvidia}), kAmbiguousMultiGpuTopology},
      {cards({nvidia, nvidia}), kAmbiguousMultiGpuTopology},
      {cards({nvidia}, "500"), kAmbiguousMultiGpuTopology},
      {cards({intel, amd}), kNoCompatibleNvidiaGpu}};
  for (const auto& [list, reason] : cases) EXPECT_EQ(training_gpu_reason({}, list), reason);
}

}  // namespace
}  // namespace torvane::engines
