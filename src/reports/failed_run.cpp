#include "reports/failed_run.h"

#include <ranges>

#include "activity/registered_log.h"
#include "base/cut_text.h"
#include "base/text.h"
#include "engines/pipeline_error.h"
#include "json/json.h"
#include "platform/files.h"

namespace torvane::reports {
namespace {

constexpr size_t kLongestDetail = 16'384;
constexpr size_t kLongestLog = 65'536;

std::string describe_training(const engines::BrushExecutionSnapshot& training) {
  std::string text = fmt::format("started={} exit_code={}", time_text(training.started_at),
                                 training.exit_code ? std::to_string(*training.exit_code) : "none");
  if (training.backend) text += " backend=" + *training.backend;
  if (training.device) text += fmt::format(" device=\"{}\"", training.device->name);
  for (const auto& [name, value] : training.config) text += fmt::format(" {}={}", name, value);
  if (training.configuration)
    if (const auto told = json::compact_text(*training.configuration)) text += " told=" + *told;
  return text;
}

// The latest of them, oldest first.
std::string describe_trainings(const std::vector<engines::BrushExecutionSnapshot>& trainings,
                               const PrivateNames& names) {
  constexpr size_t kLongestLine = 1024, kLongestList = 3800;
  std::vector<std::string> told;
  size_t size = 0;
  for (const auto& training : trainings | std::views::reverse) {
    const std::string line = names.redact(describe_training(training));
    told.emplace_back(last_bytes(line, kLongestLine));
    size += told.back().size() + 1;
    if (size <= kLongestList) continue;
    told.pop_back();
    break;
  }
  std::ranges::reverse(told);
  return fmt::format("\n\nBrush executions ({} earlier entries omitted):\n{}",
                     trainings.size() - told.size(), join(told, "\n"));
}

struct Log {
  std::string text;
  bool truncated = false;
};

// The ends of what the engines have written, the latest last.
Log read_logs(const activity::RunLogs& logs) {
  std::vector<std::pair<Time, const activity::RegisteredLog*>> latest;
  for (const auto& [source, log] : logs)
    if (const auto status = platform::file_status(log.path); status && !log.activity)
      latest.emplace_back(status->modified, &log);
  std::ranges::sort(latest, std::greater());

  Log all;
  for (const auto& [time, log] : latest) {
    const std::string title = fmt::format("--- {} ---\n", log->source);
    const size_t used = all.text.size() + title.size() + 1;
    const auto tail = used >= kLongestLog
                          ? std::nullopt
                          : activity::read_registered_log_tail(*log, log->end.value_or(log->start),
                                                               kLongestLog - used, kLongestLog);
    all.truncated |= !tail || tail->truncated;
    if (tail && !tail->text.empty()) all.text = title + tail->text + '\n' + all.text;
  }
  return all;
}

}  // namespace

FailedRun describe_failed_run(const tasks::TaskRecord& task, const Error& error) {
  const tasks::TaskError& failure = *task.error;
  const tasks::TaskRun& run = task.runs.back();
  FailedRun failed{.names = PrivateNames(task)};
  if (!run.brush_executions.empty()) failed.device = run.brush_executions.back().device;

  const std::string code = failure.classification.value_or("pipeline_failed");
  const std::string trainings =
      run.brush_executions.empty() ? "" : describe_trainings(run.brush_executions, failed.names);
  const std::string detail = failed.names.redact_error(error.text());
  const Log log = read_logs(run.logs);
  const std::string log_text = failed.names.redact(log.text);
  failed.report = {
      .report_id = *failure.failure_id,
      .timestamp = now(),
      .stage = failure.failed_stage,
      .engine = failure.engine,
      .error_code = code,
      .reason = std::string(engines::describe_failure_for_user(code)),
      .detail = std::string(first_bytes(detail, kLongestDetail - trainings.size())) + trainings,
      .log_tail = std::string(last_bytes(log_text, kLongestLog)),
      .logs_truncated = log.truncated || log_text.size() > kLongestLog};
  return failed;
}

}  // namespace torvane::reports
