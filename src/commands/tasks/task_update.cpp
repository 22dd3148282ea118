#include "commands/tasks/task_update.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(TaskRunSummary, required("run_id", &TaskRunSummary::run_id),
            required("kind", &TaskRunSummary::kind));

JSON_RECORD(
    TaskUpdateView, optional("gps_assistance", &TaskUpdateView::gps_assistance),
    required("imported_reconstruction", &TaskUpdateView::imported_reconstruction),
    required("task_id", &TaskUpdateView::task_id), nullable("run_id", &TaskUpdateView::run_id),
    nullable("project_id", &TaskUpdateView::project_id),
    nullable("project_path", &TaskUpdateView::project_path),
    required("project_deleted", &TaskUpdateView::project_deleted),
    required("input_path", &TaskUpdateView::input_path),
    required("input_type", &TaskUpdateView::input_type),
    required("quality", &TaskUpdateView::quality), nullable("source", &TaskUpdateView::source),
    required("task_kind", &TaskUpdateView::task_kind),
    nullable("source_project_id", &TaskUpdateView::base_project_id),
    required("planner_enabled", &TaskUpdateView::planner_enabled),
    nullable("generation_policy", &TaskUpdateView::generation_policy),
    required("automatically_retried", &TaskUpdateView::automatically_retried),
    optional("gpu_selection", &TaskUpdateView::gpu_selection),
    required("projects_root", &TaskUpdateView::projects_root),
    required("status", &TaskUpdateView::status), nullable("stage", &TaskUpdateView::stage),
    nullable("substage", &TaskUpdateView::substage),
    nullable("operation", &TaskUpdateView::operation),
    required("revision", &TaskUpdateView::revision),
    required("sequence", &TaskUpdateView::sequence),
    required("created_at", &TaskUpdateView::created_at),
    required("updated_at", &TaskUpdateView::updated_at),
    required("elapsed_ms", &TaskUpdateView::elapsed_ms),
    nullable("runtime", &TaskUpdateView::runtime), nullable("progress", &TaskUpdateView::progress),
    nullable("estimated_progress", &TaskUpdateView::estimated_progress),
    nullable("current", &TaskUpdateView::current), nullable("total", &TaskUpdateView::total),
    nullable("unit", &TaskUpdateView::unit), nullable("eta_seconds", &TaskUpdateView::eta_seconds),
    nullable("error", &TaskUpdateView::error), nullable("result", &TaskUpdateView::result),
    required("runs", &TaskUpdateView::run_summaries),
    required("recent_events", &TaskUpdateView::recent_events));

JSON_RECORD(TaskEventsPage, required("task", &TaskEventsPage::task),
            required("events", &TaskEventsPage::events),
            required("dropped_event_count", &TaskEventsPage::dropped_event_count));

TaskEventsPage task_events_page(const tasks::TaskUpdate& update) {
  TaskEventsPage page = {.task = {update.task},
                         .events = update.events,
                         .dropped_event_count = update.dropped_event_count};
  TaskUpdateView& view = page.task;
  for (const tasks::TaskRun& run : view.runs) view.run_summaries.push_back({run.run_id, run.kind});
  if (view.request_parameters) {
    const json::Value* mode = view.request_parameters->at("/inputs/mode");
    view.imported_reconstruction = mode && mode->string() && *mode->string() == "colmap";
  }
  if (!view.actual_configuration) return page;
  if (const json::Value* gps = view.actual_configuration->at("/inputs/gpsAssistance"))
    if (auto assistance = json::from_value<std::optional<pipeline::GpsAssistance>>(*gps))
      view.gps_assistance = *std::move(assistance);
  const json::Value* imported = view.actual_configuration->at("/inputs/importedReconstruction");
  view.imported_reconstruction |= imported && imported->boolean() && *imported->boolean();
  return page;
}

}  // namespace torvane::commands
