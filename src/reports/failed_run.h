// What is remembered of a failed run, so that the user can send a report of it.
#pragma once

#include "base/error.h"
#include "reports/error_report.h"
#include "reports/private_names.h"

namespace torvane::reports {

struct FailedRun {
  ErrorReport report;                                  // without its environment
  std::optional<process::BrushDeviceSnapshot> device;  // that the trainer has used
  PrivateNames names;
};

// The task's last run has ended with this error.
FailedRun describe_failed_run(const tasks::TaskRecord& task, const Error& error);

}  // namespace torvane::reports
