#include "project/default_gpu.h"

#include "engines/graphics_cards/gpu_selection.h"

namespace torvane::project {

bool reconcile_default_gpu(HardwareSettings& settings, const process::GpuDeviceList& cards) {
  const HardwareSettings before = settings;
  if (const auto* card = engines::find_selected_gpu(settings.default_gpu, cards)) {
    settings.default_gpu = engines::gpu_selection_for_device(*card);
  } else if (!settings.default_gpu || cards.refused.empty()) {
    settings.default_gpu.reset();
    settings.ask_on_multiple_gpus = true;
  }
  return settings != before;
}

const process::TrainerGpuDevice& default_card(const HardwareSettings& settings,
                                              const process::GpuDeviceList& cards) {
  if (const auto* card = engines::find_selected_gpu(settings.default_gpu, cards)) return *card;
  const auto best = std::ranges::find(cards.devices, true, &process::TrainerGpuDevice::recommended);
  return best == cards.devices.end() ? cards.devices.front() : *best;
}

const process::TrainerGpuDevice* settled_card(const HardwareSettings& settings,
                                              const process::GpuDeviceList& cards) {
  const auto is_card = [](const auto& device) { return !device.is_processor(); };
  if (std::ranges::count_if(cards.devices, is_card) < 2) return &default_card(settings, cards);
  if (settings.ask_on_multiple_gpus) return nullptr;
  return engines::find_selected_gpu(settings.default_gpu, cards);
}

}  // namespace torvane::project
