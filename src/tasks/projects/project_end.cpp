#include "tasks/projects/project_end.h"

#include "base/log.h"
#include "pipeline/publication/publication_check.h"
#include "project/project_documents.h"
#include "tasks/records/task_order.h"

namespace torvane::tasks {

namespace {

// A run that goes on looks at what there is before it says so in the document. When it was stopped
// by then, that still tells how an earlier one has ended. A finished model stays one.
bool tells_the_end(const project::ProjectMetadata& project, const TaskRecord& task) {
  if (project.status == ProjectSummaryStatus::kRunning) return false;
  return project.status == ProjectSummaryStatus::kCompleted || task.runs.empty() ||
         !project.completed_at || *project.completed_at >= task.runs.back().started_at;
}

}  // namespace

void settle_project(const TaskRecord& task) {
  if (!task.project_path || !task.project_id) return;
  const auto known = project::read_verified_metadata(*task.project_path, *task.project_id);
  if (known && tells_the_end(*known, task)) return;
  const auto changed = project::update_project_metadata(
      *task.project_path, *task.project_id, [&](project::ProjectMetadata& project) -> Result<> {
        project.status = project_status(task.status);
        project.duration_ms = std::max(project.duration_ms.value_or(0), task.elapsed_ms);
        project.failure_message.reset();
        project.failure_facts.reset();
        if (!task.error) return {};
        project.failure_message = task.error->message;
        project.failure_facts = task.error->facts;
        return {};
      });
  if (!changed)
    log::warning("tasks", "Could not tell the project of task {} how it ended: {}",
                 task.task_id.text(), changed.error().text());
}

void finish_publication(const Path& project) {
  const auto done = [&]() -> Result<> {
    const auto transaction = TRY(pipeline::load_publication_transaction(project));
    return transaction ? pipeline::reconcile_publication(project, transaction->transaction_id)
                       : Result<>();
  }();
  if (!done)
    log::warning("tasks", "Could not finalize publication task view: {}", done.error().text());
}

}  // namespace torvane::tasks
