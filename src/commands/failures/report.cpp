#include "commands/failures/report.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(FailureRequest, required("failureId", &FailureRequest::failure_id));
JSON_RECORD(SendErrorReport, required("draftId", &SendErrorReport::draft_id));

Result<bool> offers_error_report(Services& services, const FailureRequest& request) {
  return services.reports.offers_report(request.failure_id);
}

reports::ReportResult<reports::PreparedReport> prepare_error_report(Services& services,
                                                                    const FailureRequest& request) {
  return services.reports.prepare(request.failure_id);
}

reports::ReportResult<reports::ReportReceipt> send_error_report(Services& services,
                                                                const SendErrorReport& request) {
  return services.reports.send(request.draft_id);
}

}  // namespace torvane::commands
