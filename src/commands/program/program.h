// The program itself: its version, newer ones, and what it tells its makers.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct ProgramInfo {
  std::string version;
  bool checks_for_updates = false;  // it knows whom to ask
  static const json::Type& json();
};
Result<ProgramInfo> get_program_info(Services& services);

struct CheckAppUpdate {
  bool force = false;  // ask now, also when that was done today
  static const json::Type& json();
};
updates::UpdateCheck check_app_update(Services& services, const CheckAppUpdate& request);

struct SetTelemetryConsent {
  bool enabled = false;
  static const json::Type& json();
};
// To be called when the window opens.
Result<statistics::TelemetryStatus> initialize_telemetry(Services& services);
Result<statistics::TelemetryStatus> set_telemetry_consent(Services& services,
                                                          const SetTelemetryConsent& request);

}  // namespace torvane::commands
