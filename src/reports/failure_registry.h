// Reports of failed runs. The program remembers every failure until it ends; nothing is kept on the
// disk, and nothing is sent before the user has seen the whole report and asks for it.
//
//   const auto observer = reports.observe(task);  // for a TaskService; remembers how the run fails
//   const auto prepared = TRY(reports.prepare(failure_id));
//   TRY(reports.send(prepared.draft_id));
//
// Calls may come from any thread.
#pragma once

#include <mutex>

#include "net/http_client.h"
#include "reports/failed_run.h"
#include "tasks/run_observer.h"

namespace torvane::reports {

struct PreparedReport {
  Uuid draft_id;
  ErrorReport report;
  static const json::Type& json();
};

struct ReportReceipt {
  Uuid report_id;
  bool accepted = false;
  static const json::Type& json();
};

class FailureRegistry {
 public:
  // Reports go to this address, which has to be an https one. Without it there are none.
  explicit FailureRegistry(std::string address,
                           net::Patience patience = {std::chrono::seconds(5),
                                                     std::chrono::seconds(10)});

  std::unique_ptr<tasks::RunObserver> observe(const tasks::TaskRecord& task) const;

  // A run that was to go on and couldn't begin. Its refusal tells the id of the failure.
  void remember(const tasks::TaskRecord& task, const ServiceError& refusal) const;

  // A report of this failure can be made and sent.
  bool offers_report(const Uuid& failure) const;
  // The same report, whoever asks how often.
  ReportResult<PreparedReport> prepare(const Uuid& failure);
  // A report that was accepted is never sent again.
  ReportResult<ReportReceipt> send(const Uuid& draft);

 private:
  struct Draft {
    ErrorReport report;
    bool sending = false, sent = false;
  };
  struct State {
    std::mutex mutex;  // over the members below
    std::map<Uuid, FailedRun> failures;
    std::map<Uuid, Draft> drafts;

    std::optional<PreparedReport> find_draft(const Uuid& failure) const;
  };
  class Observer;

  ReportResult<ReportReceipt> upload(const std::string& report) const;

  const std::string address_;
  const net::Patience patience_;
  const std::shared_ptr<State> state_ = std::make_shared<State>();  // runs may outlive this object
};

}  // namespace torvane::reports
