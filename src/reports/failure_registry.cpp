#include "reports/failure_registry.h"

#include "base/text.h"
#include "json/json.h"
#include "json/record.h"
#include "net/web_address.h"
#include "platform/random.h"
#include "reports/hardware_summary.h"
#include "tasks/task_failure.h"

namespace torvane::reports {

JSON_RECORD(PreparedReport, required("draftId", &PreparedReport::draft_id),
            required("report", &PreparedReport::report));

JSON_RECORD(ReportReceipt, required("reportId", &ReportReceipt::report_id),
            required("accepted", &ReportReceipt::accepted), kRefuseUnknown);

namespace {

constexpr size_t kMostCards = 16;

std::unexpected<ReportError> expired() {
  return std::unexpected(
      ReportError{"report_expired", "This report is not available in the current app session."});
}
std::unexpected<ReportError> unavailable() {
  return std::unexpected(
      ReportError{"report_unavailable", "The reporting service is unavailable. Try again later."});
}

// The machine as it is now, with the card that the run has used as the last one.
ReportEnvironment describe_machine(const FailedRun& run) {
  ReportEnvironment machine = collect_hardware_summary();
  const auto redact = [&](std::optional<std::string>& text) {
    if (text) text = run.names.redact(*text);
  };
  machine.system.name = run.names.redact(machine.system.name);
  redact(machine.system.version);
  for (ReportGpu& gpu : machine.gpus) {
    gpu.name = run.names.redact(gpu.name);
    redact(gpu.driver_version);
  }
  if (!run.device) return machine;

  ReportGpu used{.name = run.names.redact(run.device->name),
                 .driver_version = run.device->driver_version,
                 .total_memory_mb = run.device->total_memory_mb};
  redact(used.driver_version);
  std::erase_if(machine.gpus,
                [&](const ReportGpu& gpu) { return equal_ignoring_case(gpu.name, used.name); });
  machine.gpus.resize(std::min(machine.gpus.size(), kMostCards - 1));
  machine.actual_device = used.name;
  machine.gpus.push_back(std::move(used));
  return machine;
}

}  // namespace

class FailureRegistry::Observer : public tasks::RunObserver {
 public:
  explicit Observer(std::shared_ptr<State> state) : state_(std::move(state)) {}

  void end(const tasks::TaskRecord& task, const Result<pipeline::PipelineResult>& result) override {
    if (result || !task.error || !task.error->failure_id) return;
    FailedRun run = describe_failed_run(task, result.error());
    const std::lock_guard lock(state_->mutex);
    state_->failures.emplace(*task.error->failure_id, std::move(run));
  }

 private:
  const std::shared_ptr<State> state_;
};

FailureRegistry::FailureRegistry(std::string address, net::Patience patience)
    : address_(std::move(address)), patience_(patience) {}

std::unique_ptr<tasks::RunObserver> FailureRegistry::observe(const tasks::TaskRecord&) const {
  return std::make_unique<Observer>(state_);
}

void FailureRegistry::remember(const tasks::TaskRecord& task, const ServiceError& refusal) const {
  const auto details = json::read<json::Value>(refusal.details.value_or("null"));
  const json::Value* id = details ? details->at("/pipelineError/failureId") : nullptr;
  const auto failure = id && id->string() ? Uuid::parse(*id->string()) : std::nullopt;
  if (!failure || !refusal.cause) return;
  tasks::TaskRecord refused = task;
  if (refused.runs.empty()) refused.runs.emplace_back();
  refused.error = tasks::describe_failure(*refusal.cause, task);
  refused.error->failure_id = failure;
  FailedRun run = describe_failed_run(refused, *refusal.cause);
  const std::lock_guard lock(state_->mutex);
  state_->failures.emplace(*failure, std::move(run));
}

bool FailureRegistry::offers_report(const Uuid& failure) const {
  const auto address = net::parse_web_address(address_);
  const std::lock_guard lock(state_->mutex);
  return address && address->is_secure() && state_->failures.contains(failure);
}

std::optional<PreparedReport> FailureRegistry::State::find_draft(const Uuid& failure) const {
  for (const auto& [id, draft] : drafts)
    if (draft.report.report_id == failure) return PreparedReport{id, draft.report};
  return std::nullopt;
}

ReportResult<PreparedReport> FailureRegistry::prepare(const Uuid& failure) {
  std::unique_lock lock(state_->mutex);
  if (auto draft = state_->find_draft(failure)) return *std::move(draft);
  const auto found = state_->failures.find(failure);
  if (found == state_->failures.end()) return expired();
  const FailedRun run = found->second;
  lock.unlock();

  ErrorReport report = run.report;
  report.environment = describe_machine(run);
  TRY(report_text(report));

  lock.lock();
  if (auto draft = state_->find_draft(failure)) return *std::move(draft);
  const Uuid id = platform::random_uuid();
  state_->drafts[id].report = report;
  return PreparedReport{id, std::move(report)};
}

ReportResult<ReportReceipt> FailureRegistry::send(const Uuid& draft_id) {
  std::unique_lock lock(state_->mutex);
  const auto found = state_->drafts.find(draft_id);
  if (found == state_->drafts.end()) return expired();
  Draft& draft = found->second;  // none is ever removed
  if (draft.sent) return ReportReceipt{draft.report.report_id, true};
  if (draft.sending)
    return std::unexpected(ReportError{"report_busy", "This report is already being sent."});
  draft.sending = true;
  ErrorReport report = draft.report;
  lock.unlock();

  const auto text = report_text(report);
  auto receipt = text ? upload(*text) : std::unexpected(text.error());
  if (receipt && (!receipt->accepted || receipt->report_id != report.report_id))
    receipt = unavailable();

  lock.lock();
  draft.sending = false;
  draft.sent = receipt.has_value();
  return receipt;
}

ReportResult<ReportReceipt> FailureRegistry::upload(const std::string& report) const {
  constexpr uint64_t kLongestReceipt = 4096;
  const auto address = net::parse_web_address(address_);
  if (!address || !address->is_secure()) return unavailable();
  const auto answer = net::call_server(
      {.url = address_,
       .headers = {{"Content-Type", "application/json"}, {"X-Torvane-Report", "diagnostic-v1"}},
       .body = report,
       .patience = patience_,
       .limit = kLongestReceipt});
  if (!answer || !answer->succeeded() || answer->too_large) return unavailable();
  auto receipt = json::read<ReportReceipt>(answer->body);
  if (!receipt) return unavailable();
  return *std::move(receipt);
}

}  // namespace torvane::reports
