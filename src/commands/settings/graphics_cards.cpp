#include "commands/settings/graphics_cards.h"

#include "engines/graphics_cards/gpu_selection.h"
#include "json/record.h"
#include "project/default_gpu.h"

namespace torvane::commands {

JSON_RECORD(GpuSettings, required("settings", &GpuSettings::settings),
            required("inventory", &GpuSettings::inventory),
            required("usualCard", &GpuSettings::usual_card),
            required("asksForCard", &GpuSettings::asks_for_card));
JSON_RECORD(GetGpuSettings, required("refresh", &GetGpuSettings::refresh));
JSON_RECORD(SetGpuSettings, required("hardware", &SetGpuSettings::hardware));

namespace {

GpuSettings describe(const project::HardwareSettings& settings,
                     const process::GpuDeviceList& cards) {
  const auto& usual = project::default_card(settings, cards);
  return {.settings = settings,
          .inventory = cards,
          .usual_card = engines::gpu_selection_for_device(usual),
          .asks_for_card = !project::settled_card(settings, cards)};
}

}  // namespace

Result<GpuSettings> get_gpu_settings(Services& services, const GetGpuSettings& request) {
  const auto cards =
      TRY(engines::detect_gpu_adapters(services.engines, request.refresh, services.closing));
  const auto reconcile = [&](project::AppSettings& saved) {
    return project::reconcile_default_gpu(saved.hardware, cards);
  };
  return describe(TRY(project::update_app_settings(reconcile)).hardware, cards);
}

Result<GpuSettings> set_gpu_settings(Services& services, const SetGpuSettings& request) {
  project::HardwareSettings chosen = request.hardware;
  if (!chosen.ask_on_multiple_gpus && !chosen.default_gpu)
    return fail("A default GPU is required when multi-GPU confirmation is disabled");
  const auto cards = TRY(engines::detect_gpu_adapters(services.engines, true, services.closing));
  if (chosen.default_gpu) {
    const auto* card = engines::find_selected_gpu(chosen.default_gpu, cards);
    if (!card) return fail(Error::coded("GPU_SELECTION_UNAVAILABLE"));
    chosen.default_gpu = engines::gpu_selection_for_device(*card);
  }
  const auto choose = [&](project::AppSettings& saved) {
    saved.hardware = chosen;
    return true;
  };
  return describe(TRY(project::update_app_settings(choose)).hardware, cards);
}

Result<process::TrainerGpuDevice> training_card(
    const Services& services, const std::optional<process::GpuSelection>& chosen) {
  const auto cards = TRY(engines::detect_gpu_adapters(services.engines, false, services.closing));
  if (const auto* card = engines::find_selected_gpu(chosen, cards)) return *card;
  return project::default_card(TRY(project::load_app_settings()).hardware, cards);
}

}  // namespace torvane::commands
