#include "bin/merivon/gpu_choice.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "project/default_gpu.h"

namespace torvane::merivon {

using process::GpuSelection;
using process::TrainerGpuDevice;

namespace {

std::string options(const process::GpuDeviceList& cards) {
  std::vector<std::string> options;
  for (const TrainerGpuDevice& card : cards.devices)
    options.push_back(fmt::format("{} ({}){}", card.local_device_id, card.name,
                                  card.recommended ? " [recommended]" : ""));
  return join(options, ", ");
}

}  // namespace

Result<std::optional<GpuSelection>> choose_gpu(const std::optional<std::string>& named,
                                               const process::GpuDeviceList& cards,
                                               const project::HardwareSettings& settings) {
  const auto& devices = cards.devices;
  if (named) {
    const auto card = std::ranges::find(devices, *named, &TrainerGpuDevice::local_device_id);
    if (card == devices.end())
      return fail(Error::coded("GPU_SELECTION_UNAVAILABLE")
                      .with_advice("--gpu takes one of these: " + options(cards)));
    return engines::gpu_selection_for_device(*card);
  }
  const TrainerGpuDevice* card = project::settled_card(settings, cards);
  return card ? std::optional(engines::gpu_selection_for_device(*card)) : std::nullopt;
}

Result<GpuSelection> require_gpu(const std::optional<GpuSelection>& choice,
                                 const process::GpuDeviceList& cards) {
  if (choice) return *choice;
  return fail(named(FailureName::kSeveralCards,
                    Error::coded("CONFIRMATION_REQUIRED",
                                 "multiple GPUs are available; pass --gpu <device-id>. Options: " +
                                     options(cards))
                        .with_advice("--gpu takes one of these: " + options(cards))));
}

}  // namespace torvane::merivon
