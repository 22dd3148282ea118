#include "pipeline/run/readiness.h"

#include <algorithm>

#include "engines/colmap/caspar.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "engines/health.h"
#include "engines/health_log.h"
#include "project/default_gpu.h"

namespace torvane::pipeline {
namespace {

using engines::EngineCheck;
using process::ColmapAccelerationStatus;
using process::ResolvedHardwarePlan;
using process::TrainerGpuDevice;

std::string_view display_name(engines::EngineKind kind) {
  switch (kind) {
    case engines::EngineKind::kFfmpeg:
      return "FFmpeg";
    case engines::EngineKind::kFfprobe:
      return "FFprobe";
    case engines::EngineKind::kColmap:
      return "COLMAP";
    case engines::EngineKind::kBrush:
      return "Brush";
  }
  return "";
}

Result<ColmapAccelerationStatus> check_engines(const engines::EnginePaths& paths,
                                               const CancelToken& cancel) {
  const std::vector<EngineCheck> checks =
      engines::check_all_engines(paths, engines::GpuDetectionMode::kUseCache, cancel);
  TRY(cancel.check());
  for (const EngineCheck& check : checks) {
    const std::string_view name = display_name(check.kind);
    if (!check.exists)
      return fail(Error::of(Error::Kind::kEngineMissing, std::string(name)).about(check.path));
    if (!check.can_start) return fail(Error::engine_start(name, check.detail).about(check.path));
  }
  for (const EngineCheck& check : checks)
    if (check.acceleration) return *check.acceleration;
  return fail("无法确定 COLMAP 自动加速状态");
}

std::string colmap_line(const TrainerGpuDevice& card, const ColmapAccelerationStatus& colmap) {
  if (!card.colmap_compatible) return card.name + " is used for training; COLMAP uses CPU";
  std::string facts = "驱动 " + card.driver.value_or("?");
  if (colmap.device && colmap.device->index == card.colmap_gpu_index)
    facts += "，Compute Capability " + colmap.device->compute_capability;
  return fmt::format("已启用 {}（{}）", card.name, facts);
}

std::string summary(const TrainerGpuDevice& card, const std::string& device,
                    const ColmapAccelerationStatus& colmap) {
  if (card.is_processor()) return fmt::format("由处理器训练（{}），COLMAP 也使用它", card.name);
  return fmt::format("{} · {} · {}", card.name, device, colmap_line(card, colmap));
}

ResolvedHardwarePlan hardware_plan(const TrainerGpuDevice& card,
                                   const process::GpuSelection& selection,
                                   const ColmapAccelerationStatus& colmap,
                                   const engines::BaBackendDecision& adjustment) {
  const bool discrete = card.device_kind == process::BrushDeviceKind::kDiscreteGpu;
  const std::string device =
      fmt::format("{}({})", discrete ? "DiscreteGpu" : "IntegratedGpu", card.adapter_index);
  return {.selection = selection,
          .device_name = card.name,
          .device_vendor = card.is_processor() ? std::string(kProcessorVendor) : card.vendor,
          .brush_device = device,
          .brush_total_memory_mb = card.total_memory_mb,
          .colmap_backend =
              card.colmap_compatible ? process::ColmapBackend::kGpu : process::ColmapBackend::kCpu,
          .colmap_gpu_index = card.colmap_gpu_index,
          .ba_backend = adjustment.eligibility,
          .device_summary = summary(card, device, colmap),
          .selection_confidence = selection.selection_confidence};
}

const char* refusal(const process::GpuSelection& lost, const process::GpuDeviceList& cards) {
  const bool is_another_kind =
      std::ranges::count(cards.devices, lost.local_device_id, &TrainerGpuDevice::local_device_id);
  return is_another_kind ? "GPU_SELECTION_CHANGED" : "GPU_SELECTION_UNAVAILABLE";
}

Result<const TrainerGpuDevice*> find_card(const std::optional<process::GpuSelection>& selection,
                                          LostCard lost, const process::GpuDeviceList& cards) {
  if (const auto* card = engines::find_selected_gpu(selection, cards)) return card;
  if (selection && lost == LostCard::kRefuse) return fail(Error::coded(refusal(*selection, cards)));
  return &project::default_card(TRY(project::load_app_settings()).hardware, cards);
}

}  // namespace

Result<RunHardware> resolve_gpu_selection(const engines::EnginePaths& engines,
                                          const std::optional<process::GpuSelection>& selection,
                                          LostCard lost, const process::RunContext& run) {
  const auto acceleration = TRY(check_engines(engines, run.cancel));
  const auto cards = TRY(engines::detect_gpu_adapters(engines, true, run.cancel));
  const TrainerGpuDevice& card = *TRY(find_card(selection, lost, cards));
  engines::append_engine_health_log(
      fmt::format("training_gpu={} reason={}", card.is_processor() ? "none" : card.name,
                  name_of(engines::training_gpu_reason(selection, cards))));
  const auto adjustment = engines::check_caspar_capability(
      card.colmap_compatible ? card.colmap_gpu_index : std::nullopt, engines.colmap, run.cancel);
  TRY(run.cancel.check());
  RunHardware hardware{acceleration, hardware_plan(card, engines::gpu_selection_for_device(card),
                                                   acceleration, adjustment)};
  run.report({.message = hardware.plan.device_summary, .acceleration = acceleration});
  return hardware;
}

}  // namespace torvane::pipeline
