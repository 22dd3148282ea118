// Reports of failed generations, which the user reads before they are sent.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct FailureRequest {
  Uuid failure_id;
  static const json::Type& json();
};
struct SendErrorReport {
  Uuid draft_id;
  static const json::Type& json();
};

// Only of failures since the program was started, and only where reports have an address.
Result<bool> offers_error_report(Services& services, const FailureRequest& request);
reports::ReportResult<reports::PreparedReport> prepare_error_report(Services& services,
                                                                    const FailureRequest& request);
reports::ReportResult<reports::ReportReceipt> send_error_report(Services& services,
                                                                const SendErrorReport& request);

}  // namespace torvane::commands
