#include "base/failure_name.h"
#include "base/log.h"
#include "platform/trash.h"
#include "project/catalog.h"
#include "project/folders.h"
#include "project/metadata_file.h"
#include "project/working_folders.h"
#include "tasks/generation_lock.h"
#include "tasks/records/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {
namespace {

using namespace std::chrono_literals;
using project::ProjectIndexEntry;

constexpr const char* kBusy = "任务运行期间不能删除项目";

// Only what this application has made, and only the project that is meant.
Result<std::vector<Path>> folders_of(const Uuid& id, const Path& folder) {
  const auto document = TRY(project::read_project_metadata(folder));
  if (document.id != id) return fail("项目身份校验失败，拒绝删除");
  if (document.app_id == project::kAppId) return std::vector{folder};
  if (folder.filename() != id.text()) return fail("目录没有 Torvane 所有权标记，拒绝删除");
  std::vector<Path> folders{folder};
  const Path work = TRY(project::app_data_dir()) / "work" / id.text();
  if (platform::path_exists(work)) folders.push_back(work);
  return folders;
}

// The folder may have gone before, by another hand or when the catalog could not be saved.
Result<> move_project_to_trash(const Uuid& id, const Path& project) {
  if (!platform::path_exists(project)) return {};
  const auto work = project::find_work_elsewhere(project::build_project_paths(id, project));
  for (const Path& folder : TRY(folders_of(id, tidy(project))))
    if (const auto moved = platform::move_to_trash(folder); !moved)
      return fail(with_cause(moved.error(),
                             Error::message("无法移入回收站：" + moved.error().message_text()))
                      .about(folder));
  // Whoever wants the project back finds its work there, too. Not every disk has a trash.
  if (work && platform::is_folder(*work))
    if (const auto moved = platform::move_to_trash(*work); !moved)
      log::warning("tasks", "{} stays: {}", shown(*work), moved.error().text());
  return {};
}

Result<bool> discard(const Uuid& id, std::vector<ProjectIndexEntry>& entries) {
  const auto entry = std::ranges::find(entries, id, &ProjectIndexEntry::id);
  if (entry == entries.end()) return fail(FailureName::kUnknownProject, "项目索引中不存在该项目");
  TRY(move_project_to_trash(id, entry->path));
  std::erase_if(entries, [&](const ProjectIndexEntry& other) { return other.id == id; });
  return true;
}

}  // namespace

ServiceResult<> TaskService::delete_project(const Uuid& project_id,
                                            const std::function<ServiceResult<>()>& release) {
  TRY(recover_first());
  const std::unique_lock launches(launches_.mutex(), 1s);  // longer: a generation is about to begin
  if (!launches || is_running()) return fail("TASK_BUSY", kBusy);
  const auto generation = take_generation_lock(setup_.generation_lock);
  if (!generation && generation.error().code == "TASK_BUSY") return fail("TASK_BUSY", kBusy);
  if (!generation) return std::unexpected(generation.error());
  if (release) TRY(release());

  const auto discarded = project::update_project_index(
      [&](std::vector<ProjectIndexEntry>& entries) { return discard(project_id, entries); });
  if (!discarded) {
    ServiceError refusal = discarded.error();
    refusal.message = discarded.error().detail();
    return std::unexpected(refusal);
  }
  const auto task =
      store_.find_if([&](const TaskRecord& known) { return known.project_id == project_id; });
  if (!task) return {};
  store_.change(task->task_id, [](TaskRecord& changed) {
    changed.project_deleted = true;
    changed.project_path.reset();
    changed.result.reset();
    changed.updated_at = now();
    ++changed.revision;
  });
  TRY(store_.save(task->task_id));
  news_.add_change(task->task_id);
  return {};
}

ServiceResult<> TaskService::delete_task(const Uuid& task_id) {
  TRY(recover_first());
  const auto launches = launches_.hold();
  std::optional<TaskRecord> task = store_.find(task_id);
  if (!task) return {};
  if (is_active(task->status)) return fail("TASK_BUSY", kBusy);
  if (task->project_id) return fail("INVALID_ARGUMENT", "The task has a project");
  // Its run may have ended in the middle of making the folder.
  if (const auto& intent = task->creation_intent)
    if (const auto moved = move_project_to_trash(intent->project_id, intent->project_path); !moved)
      log::warning("tasks", "{} stays: {}", shown(intent->project_path), moved.error().text());
  running_task_.forget(task_id);  // or it would be taken for one of another program
  store_.erase(task_id);
  if (const auto saved = store_.save(); !saved) {
    (void)store_.put(*std::move(task));
    return saved;
  }
  task->project_deleted = true;
  ++task->revision;
  news_.add_end(*std::move(task));
  return {};
}

}  // namespace torvane::tasks
