#include "commands/program/program.h"

#include "base/version.h"
#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ProgramInfo, required("version", &ProgramInfo::version),
            required("checksForUpdates", &ProgramInfo::checks_for_updates));
JSON_RECORD(CheckAppUpdate, defaulted("force", &CheckAppUpdate::force).or_null());
JSON_RECORD(SetTelemetryConsent, required("enabled", &SetTelemetryConsent::enabled));

Result<ProgramInfo> get_program_info(Services& services) {
  return ProgramInfo{std::string(kVersion), services.updates.can_check()};
}

updates::UpdateCheck check_app_update(Services& services, const CheckAppUpdate& request) {
  return services.updates.check(request.force);
}

Result<statistics::TelemetryStatus> initialize_telemetry(Services& services) {
  return services.statistics.initialize();
}

Result<statistics::TelemetryStatus> set_telemetry_consent(Services& services,
                                                          const SetTelemetryConsent& request) {
  return services.statistics.set_consent(request.enabled);
}

}  // namespace torvane::commands
