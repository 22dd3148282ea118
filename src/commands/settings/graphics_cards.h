// The graphics cards that can train, and which one does.
#pragma once

#include "commands/services.h"
#include "project/app_settings.h"

namespace torvane::commands {

struct GpuSettings {
  project::HardwareSettings settings;
  process::GpuDeviceList inventory;
  process::GpuSelection usual_card;  // trains unless the user says otherwise
  bool asks_for_card = false;        // the user wants to choose one each time
  static const json::Type& json();
};

struct GetGpuSettings {
  bool refresh = false;  // ask the trainer again, which takes a moment
  static const json::Type& json();
};
struct SetGpuSettings {
  project::HardwareSettings hardware;
  static const json::Type& json();
};

// A remembered card that is gone is forgotten here, and the user is asked again.
Result<GpuSettings> get_gpu_settings(Services& services, const GetGpuSettings& request);
Result<GpuSettings> set_gpu_settings(Services& services, const SetGpuSettings& request);

// The chosen one; while that is none or gone the remembered card, else the best.
Result<process::TrainerGpuDevice> training_card(
    const Services& services, const std::optional<process::GpuSelection>& chosen = {});

}  // namespace torvane::commands
