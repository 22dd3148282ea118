#include "tasks/records/task_store.h"

#include "base/log.h"
#include "project/document.h"
#include "wording/older_messages.h"

namespace torvane::tasks {
namespace {

// The file where a record in it doesn't read.
struct RawTaskList {
  std::map<std::string, json::Value> tasks;
  static const json::Type& json();
};
JSON_RECORD(RawTaskList, required("tasks", &RawTaskList::tasks));

constexpr ptrdiff_t kLastEvents = 10;  // of a task that has ended

// As a member of the member "tasks". Line feeds stand only between members: in texts they are
// escaped.
template <class Record>
Result<std::string> record_text(const std::string& id, const Record& record) {
  const std::string text = TRY(json::sorted_text(record));
  std::string indented = fmt::format("\n    {}: ", TRY(json::compact_text(id)));
  indented.reserve(text.size() * 5 / 4);
  for (const char c : text) {
    indented += c;
    if (c == '\n') indented += "    ";
  }
  return indented;
}

// True when an earlier version has written it.
bool take_facts(std::optional<TaskError>& error) {
  if (!error || !wording::take_facts(error->message, error->facts)) return false;
  if (error->classification) error->facts->names.push_back(*error->classification);
  return true;
}

// Left by killed programs.
void remove_unfinished_files(const Path& folder) {
  const auto names = platform::list_folder(folder);
  if (!names) return;
  for (const std::string& name : *names)
    if (name.starts_with(".tasks.json.") && name.ends_with(".tmp"))
      (void)platform::remove_file(folder / name);
}

}  // namespace

ServiceResult<> TaskStore::load() {
  remove_unfinished_files(folder_);
  const Path path = folder_ / "tasks.json";
  std::lock_guard lock(mutex_);
  tasks_.clear();
  unreadable_.clear();
  const auto add = [&](TaskRecord&& task) {
    unsaved_ |= take_facts(task.error);
    for (TaskRun& run : task.runs) unsaved_ |= take_facts(run.error);
    const Uuid id = task.task_id;
    tasks_.emplace(id, Entry{std::move(task)});
  };
  if (auto file = json::read_file<TaskListFile>(path)) {
    for (auto& [id, task] : file->tasks) add(std::move(task));
    return {};
  } else if (file.error().is_not_found()) {
    return {};
  }
  const auto file = TRY(json::read_file<RawTaskList>(path));
  for (const auto& [id, record] : file.tasks) {
    auto task = json::from_value<TaskRecord>(record);
    if (task && task->task_id.text() == id) {
      add(*std::move(task));
    } else {
      log::error("tasks", "Task {} can't be read: {}", id,
                 task ? "it has another id" : task.error().text());
      unreadable_[id] = std::make_shared<const std::string>(TRY(record_text(id, record)));
    }
  }
  return {};
}

Result<std::vector<TaskStore::Text>> TaskStore::texts(const std::optional<Uuid>& task) {
  std::vector<Text> texts;
  bool left_out = false;
  for (auto& [id, entry] : tasks_) {
    if (entry.changed) {
      auto text = record_text(id.text(), entry.record);
      if (!text && (id == task || !entry.text)) return std::unexpected(text.error());
      if (text) {
        entry.text = std::make_shared<const std::string>(*std::move(text));
        entry.changed = false;
      } else {
        log::error("tasks", "Could not save task {}: {}", id.text(), text.error().text());
        left_out = true;
      }
    }
    texts.push_back(entry.text);
  }
  for (const auto& [id, text] : unreadable_) texts.push_back(text);
  unsaved_ = left_out;
  return texts;
}

ServiceResult<> TaskStore::save(const std::optional<Uuid>& task) {
  std::lock_guard file(file_);
  std::vector<Text> members;
  {
    std::lock_guard lock(mutex_);
    if (!unsaved_) return {};  // whoever saved meanwhile has written it
    members = TRY(texts(task));
  }
  std::string document = "{\n  \"tasks\": {";
  for (const Text& text : members) {
    if (text != members.front()) document += ',';
    document += *text;
  }
  document += members.empty() ? "}\n}" : "\n  }\n}";
  const auto written = [&]() -> Result<> {
    TRY(platform::create_folders(folder_));
    return project::write_project_json_atomically(folder_ / "tasks.json", document);
  }();
  if (written) return {};
  std::lock_guard lock(mutex_);
  unsaved_ = true;
  return std::unexpected(written.error());
}

std::vector<TaskRecord> TaskStore::all() const {
  std::lock_guard lock(mutex_);
  std::vector<TaskRecord> tasks;
  tasks.reserve(tasks_.size());
  for (const auto& [id, entry] : tasks_) tasks.push_back(entry.record);
  return tasks;
}

std::optional<TaskRecord> TaskStore::find(const Uuid& id) const {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.find(id);
  if (found == tasks_.end()) return std::nullopt;
  return found->second.record;
}

std::optional<TaskRecord> TaskStore::find_if(const Test& fits) const {
  std::lock_guard lock(mutex_);
  for (const auto& [id, entry] : tasks_)
    if (fits(entry.record)) return entry.record;
  return std::nullopt;
}

void TaskStore::for_each(const std::function<void(const TaskRecord&)>& look) const {
  std::lock_guard lock(mutex_);
  for (const auto& [id, entry] : tasks_) look(entry.record);
}

std::vector<Uuid> TaskStore::ids_if(const Test& fits) const {
  std::lock_guard lock(mutex_);
  std::vector<Uuid> ids;
  for (const auto& [id, entry] : tasks_)
    if (fits(entry.record)) ids.push_back(id);
  return ids;
}

bool TaskStore::is_unreadable(const Uuid& id) const {
  std::lock_guard lock(mutex_);
  return unreadable_.contains(id.text());
}

Result<> TaskStore::put(TaskRecord task) {
  const Uuid id = task.task_id;
  auto text = std::make_shared<const std::string>(TRY(record_text(id.text(), task)));
  std::lock_guard lock(mutex_);
  tasks_[id] = Entry{.record = std::move(task), .changed = false, .text = std::move(text)};
  unsaved_ = true;
  return {};
}

void TaskStore::erase(const Uuid& id) {
  std::lock_guard lock(mutex_);
  tasks_.erase(id);
  unsaved_ = true;
}

void TaskStore::forget_earlier_events() {
  std::lock_guard lock(mutex_);
  for (auto& [id, entry] : tasks_) {
    auto& events = entry.record.recent_events;
    if (std::ssize(events) <= kLastEvents) continue;
    events = {events.end() - kLastEvents, events.end()};
    entry.changed = unsaved_ = true;
  }
}

bool TaskStore::change(const Uuid& id, const std::function<void(TaskRecord&)>& change) {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.find(id);
  if (found == tasks_.end()) return false;
  change(found->second.record);
  found->second.changed = unsaved_ = true;
  return true;
}

}  // namespace torvane::tasks
