#include "tasks/records/task_events.h"

#include <algorithm>

#include "json/json.h"

namespace torvane::tasks {

using activity::EventKind;
using activity::PipelineEvent;

namespace {

constexpr size_t kRecentEvents = 200;
constexpr size_t kMostLines = 200;
constexpr size_t kMostBytes = 1 << 16;

}  // namespace

bool apply_event(TaskRecord& task, PipelineEvent& event) {
  event.task_id = task.task_id;
  event.run_id = task.run_id;
  event.revision = ++task.revision;
  task.updated_at = event.timestamp;
  task.elapsed_ms = task.elapsed_offset_ms + event.elapsed_ms;
  task.sequence = std::max(task.sequence, event.sequence);

  const bool started = task.status == TaskStatus::kStarting;
  if (started) task.status = TaskStatus::kRunning;
  const bool urgent = started || task.stage != event.stage;

  if (urgent || task.operation != event.operation) {
    task.current.reset();
    task.total.reset();
    task.unit.reset();
  }
  task.stage = event.stage;
  task.substage = event.substage;
  task.operation = event.operation;
  if (event.current) task.current = event.current;
  if (event.total) task.total = event.total;
  if (event.unit) task.unit = event.unit;
  if (event.runtime) task.runtime = *event.runtime;

  const float before = task.progress.value_or(0);
  task.progress = event.progress > before ? event.progress : before;  // also for no number
  task.estimated_progress = task.progress;

  if (event.kind != EventKind::kHeartbeat && event.kind != EventKind::kRuntime) {
    task.recent_events.push_back(event);
    if (task.recent_events.size() > kRecentEvents)
      task.recent_events.erase(task.recent_events.begin());
  }
  return urgent;
}

void TaskEventBatch::add(const PipelineEvent& event) {
  if (run_id_ != event.run_id) *this = {};
  run_id_ = event.run_id;
  if (event.kind == EventKind::kLog) return add_line(event);
  const auto [held, is_first] = latest_.try_emplace(event.kind, event);
  if (!is_first && (event.sequence == 0 || event.sequence > held->second.sequence))
    held->second = event;
}

void TaskEventBatch::add_line(const PipelineEvent& event) {
  const auto text = json::compact_text(event);
  if (!text || text->size() > kMostBytes) {
    ++dropped_;
    return;
  }
  lines_.push_back({event, text->size()});
  bytes_ += text->size();
  while (lines_.size() > kMostLines || bytes_ > kMostBytes) {
    bytes_ -= lines_.front().size;
    lines_.pop_front();
    ++dropped_;
  }
}

TaskEventBatch::Contents TaskEventBatch::take(const std::optional<Uuid>& run_id) {
  const TaskEventBatch all = std::exchange(*this, {});
  if (all.run_id_ != run_id) return {};
  Contents contents{.dropped = all.dropped_};
  for (const Line& line : all.lines_) contents.events.push_back(line.event);
  for (const auto& [kind, event] : all.latest_) contents.events.push_back(event);
  std::ranges::stable_sort(contents.events, {}, &PipelineEvent::sequence);
  return contents;
}

}  // namespace torvane::tasks
