#include "reports/error_report.h"

#include "base/cut_text.h"
#include "json/json.h"
#include "json/record.h"

namespace torvane::reports {

JSON_RECORD(ReportSystem, required("name", &ReportSystem::name),
            nullable("version", &ReportSystem::version), required("arch", &ReportSystem::arch));

JSON_RECORD(ReportGpu, required("name", &ReportGpu::name),
            nullable("driverVersion", &ReportGpu::driver_version),
            nullable("totalMemoryMb", &ReportGpu::total_memory_mb),
            nullable("computeCapability", &ReportGpu::compute_capability));

JSON_RECORD(ReportEnvironment, required("system", &ReportEnvironment::system),
            required("gpus", &ReportEnvironment::gpus),
            nullable("actualDevice", &ReportEnvironment::actual_device));

JSON_RECORD(ErrorReport, required("schemaVersion", &ErrorReport::schema_version),
            required("reportId", &ErrorReport::report_id),
            required("timestamp", &ErrorReport::timestamp),
            required("appVersion", &ErrorReport::app_version),
            nullable("stage", &ErrorReport::stage), nullable("engine", &ErrorReport::engine),
            required("errorCode", &ErrorReport::error_code),
            required("reason", &ErrorReport::reason), required("detail", &ErrorReport::detail),
            required("logTail", &ErrorReport::log_tail),
            required("logsTruncated", &ErrorReport::logs_truncated),
            required("environment", &ErrorReport::environment));

JSON_RECORD(ReportError, required("code", &ReportError::code),
            required("message", &ReportError::message));

ReportResult<std::string> report_text(ErrorReport& report) {
  constexpr size_t kLongest = 131'072, kLongestLog = 32'768;
  for (const bool shortened : {false, true}) {
    if (shortened) {
      report.log_tail = std::string(last_bytes(report.log_tail, kLongestLog));
      report.logs_truncated = true;
    }
    auto text = json::compact_text(report);
    if (!text)
      return std::unexpected(
          ReportError{"report_failed", "The report could not be sent. Please try again."});
    if (text->size() <= kLongest) return *std::move(text);
  }
  return std::unexpected(ReportError{"report_too_large", "The report exceeds the permitted size."});
}

}  // namespace torvane::reports
