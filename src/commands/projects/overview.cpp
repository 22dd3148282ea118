#include "commands/projects/overview.h"

#include "base/log.h"
#include "tasks/records/task_order.h"

namespace torvane::commands {

Result<pipeline::ProjectOverview> get_project_overview(Services& services) {
  auto overview = TRY(pipeline::build_project_overview());
  std::map<Uuid, Error> lost;
  for (const pipeline::ProjectSummary& project : overview.projects)
    if (project.status == ProjectSummaryStatus::kInterrupted)
      lost.emplace(project.id, Error::message(project.failure_message.value_or(""))
                                   .with_facts(project.failure_facts.value_or(FailureFacts())));
  // A full disk keeps nobody from seeing what there is.
  if (const auto reported = services.tasks.report_lost_models(lost); !reported)
    log::warning("tasks", "The loss of models isn't recorded: {}", reported.error().text());
  const auto tasks = services.tasks.project_tasks();
  if (!tasks) return fail(tasks.error().as_error());
  for (pipeline::ProjectSummary& project : overview.projects) {
    if (const auto task = tasks->find(project.id); task != tasks->end()) {
      project.status = tasks::project_status(task->second);
    } else if (project.status == ProjectSummaryStatus::kRunning) {
      project.status = ProjectSummaryStatus::kInterrupted;  // nobody works on it any more
    }
  }
  return overview;
}

}  // namespace torvane::commands
