#include "tasks/task_store.h"

#include "base/log.h"
#include "project/document.h"

namespace torvane::tasks {
namespace {

// As a member of the member "tasks". Line feeds stand only between members: in texts they are
// escaped.
Result<std::string> record_text(const Uuid& id, const TaskRecord& task) {
  const std::string text = TRY(json::sorted_text(task));
  std::string indented = fmt::format("\n    \"{}\": ", id.text());
  indented.reserve(text.size() * 5 / 4);
  for (const char c : text) {
    indented += c;
    if (c == '\n') indented += "    ";
  }
  return indented;
}

}  // namespace

ServiceResult<> TaskStore::load() {
  auto file = project::load_json_document<TaskListFile>(folder_ / "tasks.json");
  if (!file && !file.error().is_not_found()) return std::unexpected(file.error());
  std::lock_guard lock(mutex_);
  tasks_.clear();
  if (!file) return {};
  for (auto& [id, task] : file->tasks) tasks_.emplace(id, Entry{std::move(task)});
  return {};
}

ServiceResult<> TaskStore::save(const std::optional<Uuid>& task) {
  std::vector<std::shared_ptr<const std::string>> texts;
  {
    std::lock_guard lock(mutex_);
    for (auto& [id, entry] : tasks_) {
      if (entry.changed) {
        auto text = record_text(id, entry.record);
        if (!text && (id == task || !entry.text)) return std::unexpected(text.error());
        if (text) {
          entry.text = std::make_shared<const std::string>(*std::move(text));
          entry.changed = false;
        } else {
          log::error("tasks", "Could not save task {}: {}", id.text(), text.error().text());
        }
      }
      texts.push_back(entry.text);
    }
  }
  std::string document = "{\n  \"tasks\": {";
  for (const auto& text : texts) {
    if (text != texts.front()) document += ',';
    document += *text;
  }
  document += texts.empty() ? "}\n}" : "\n  }\n}";
  TRY(platform::create_folders(folder_));
  TRY(project::write_project_json_atomically(folder_ / "tasks.json", document));
  return {};
}

std::vector<TaskRecord> TaskStore::all() const {
  std::lock_guard lock(mutex_);
  std::vector<TaskRecord> tasks;
  for (const auto& [id, entry] : tasks_) tasks.push_back(entry.record);
  return tasks;
}

std::optional<TaskRecord> TaskStore::find(const Uuid& id) const {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.find(id);
  if (found == tasks_.end()) return std::nullopt;
  return found->second.record;
}

void TaskStore::put(TaskRecord task) {
  std::lock_guard lock(mutex_);
  Entry& entry = tasks_[task.task_id];
  entry.record = std::move(task);
  entry.changed = true;
}

void TaskStore::erase(const Uuid& id) {
  std::lock_guard lock(mutex_);
  tasks_.erase(id);
}

bool TaskStore::change(const Uuid& id, const std::function<void(TaskRecord&)>& change) {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.find(id);
  if (found == tasks_.end()) return false;
  change(found->second.record);
  found->second.changed = true;
  return true;
}

}  // namespace torvane::tasks
