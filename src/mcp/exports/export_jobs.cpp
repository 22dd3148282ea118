#include "mcp/exports/export_jobs.h"

#include <ranges>

#include "base/failure_name.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"
#include "project/project_model.h"
#include "wording/older_messages.h"

namespace torvane::mcp {
namespace {

Path file() { return project::app_data_dir().value_or(".") / "mcp-exports.json"; }

void remove_unfinished_file(const ExportJob& job) {
  if (const auto project = project::find_index_entry(job.project_id))
    (void)platform::remove_file(project::unfinished_export(project->path, job.session_id));
}

// Earlier versions have kept more in it than the agent's sentence.
void leave_facts_out(json::Value& error) {
  const json::Value* message = error.find("message");
  if (!message || !message->string()) return;
  std::string text = *message->string();
  std::optional<FailureFacts> facts;
  wording::take_facts(text, facts);
  error.set("message", text);
}

}  // namespace

ServiceResult<> ExportJobs::load() {
  if (loaded_) return {};
  const auto saved = json::read_file<std::vector<ExportJob>>(file());
  if (!saved && !saved.error().is_not_found()) return std::unexpected(saved.error());
  if (saved)
    for (const ExportJob& job : *saved) add(job);
  for (ExportJob& job : std::views::values(jobs_)) {
    if (job.error) leave_facts_out(*job.error);
    if (job.is_over()) continue;
    job.enter(ExportPhase::kInterrupted);
    remove_unfinished_file(job);
  }
  TRY(save());
  loaded_ = true;
  return {};
}

ServiceResult<> ExportJobs::save() const {
  const auto jobs = std::views::values(jobs_);
  const auto saved =
      project::save_json_document(file(), std::vector<ExportJob>(jobs.begin(), jobs.end()));
  if (!saved) return fail("TASK_ERROR", saved.error());
  return {};
}

ExportJob* ExportJobs::find(const Uuid& export_id) {
  const auto found = jobs_.find(export_id);
  return found == jobs_.end() ? nullptr : &found->second;
}

ExportJob* ExportJobs::find(const std::function<bool(const ExportJob&)>& is_wanted) {
  const auto found = std::ranges::find_if(jobs_, [&](auto& job) { return is_wanted(job.second); });
  return found == jobs_.end() ? nullptr : &found->second;
}

ExportJob* ExportJobs::active() {
  return find([](const ExportJob& job) { return !job.is_over(); });
}

}  // namespace torvane::mcp
