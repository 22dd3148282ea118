#include "pipeline/run/readiness.h"

#include <algorithm>

#include "engines/graphics_cards/gpu_selection.h"
#include "engines/health.h"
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
      return fail(Error::of(Error::Kind::kEngineMissing, std::string(name))
                      .with_context("path=" + shown(check.path)));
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

ResolvedHardwarePlan hardware_plan(const TrainerGpuDevice& card,
                                   const process::GpuSelection& selection,
                                   const ColmapAccelerationStatus& colmap) {
  const bool discrete = card.device_kind == process::BrushDeviceKind::kDiscreteGpu;
  const std::string device =
      fmt::format("{}({})", discrete ? "DiscreteGpu" : "IntegratedGpu", card.adapter_index);
  return {
      .selection = selection,
      .device_name = card.name,
      .device_vendor = card.vendor,
      .brush_device = device,
      .brush_total_memory_mb = card.total_memory_mb,
      .colmap_backend =
          card.colmap_compatible ? process::ColmapBackend::kGpu : process::ColmapBackend::kCpu,
      .colmap_gpu_index = card.colmap_gpu_index,
      .device_summary = fmt::format("{} · {} · {}", card.name, device, colmap_line(card, colmap)),
      .selection_confidence = selection.selection_confidence};
}

const char* refusal(const process::GpuSelection& lost, const process::GpuDeviceList& cards) {
  const bool is_another_kind =
      std::ranges::count(cards.devices, lost.local_device_id, &TrainerGpuDevice::local_device_id);
  return is_another_kind ? "GPU_SELECTION_CHANGED" : "GPU_SELECTION_UNAVAILABLE";
}

}  // namespace

Result<RunHardware> resolve_gpu_selection(const engines::EnginePaths& engines,
                                          const std::optional<process::GpuSelection>& selection,
                                          LostCard lost, const process::RunContext& run) {
  RunHardware hardware{.acceleration = TRY(check_engines(engines, run.cancel))};
  if (selection) {
    const auto cards = TRY(engines::detect_gpu_adapters(engines, true, run.cancel));
    if (const auto* card = engines::find_selected_gpu(selection, cards)) {
      hardware.plan = hardware_plan(*card, *selection, hardware.acceleration);
    } else if (lost == LostCard::kReplace) {
      const auto settings = TRY(project::load_app_settings());
      const TrainerGpuDevice& usual = project::default_card(settings.hardware, cards);
      hardware.plan =
          hardware_plan(usual, engines::gpu_selection_for_device(usual), hardware.acceleration);
    } else {
      return fail(refusal(*selection, cards));
    }
  }
  run.report(
      {.message = hardware.plan ? hardware.plan->device_summary : hardware.acceleration.reason,
       .acceleration = hardware.acceleration});
  return hardware;
}

}  // namespace torvane::pipeline
