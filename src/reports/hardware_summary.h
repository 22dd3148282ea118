// The machine as a report describes it.
#pragma once

#include "base/cancel_token.h"
#include "reports/error_report.h"

namespace torvane::reports {

// What can't be found out within some seconds is left out.
ReportEnvironment collect_hardware_summary(const CancelToken& cancel = {});

// `os_release`: what /etc/os-release says.
ReportSystem describe_system(std::string_view os_release);

}  // namespace torvane::reports
