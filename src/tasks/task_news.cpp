#include "tasks/task_news.h"

namespace torvane::tasks {

using namespace std::chrono_literals;

struct TaskNews::Follower {
  const TaskListener listener;
  std::recursive_mutex calls = {};  // held around each: a listener may end itself
  bool gone = false;
};

TaskNews::~TaskNews() {
  thread_.request_stop();
  if (thread_.joinable()) thread_.join();
}

TaskNews::Following TaskNews::follow(TaskListener listener) {
  const auto follower = std::make_shared<Follower>(std::move(listener));
  std::lock_guard lock(mutex_);
  followers_.push_back(follower);
  if (!thread_.joinable())
    thread_ = std::jthread([this](const std::stop_token& over) { work(over); });
  return {follower.get(), [follower](const void*) {
            std::lock_guard calls(follower->calls);
            follower->gone = true;
          }};
}

void TaskNews::add_change(const Uuid& task) {
  std::lock_guard lock(mutex_);
  if (followers_.empty()) return;
  pending_[task];
  urgent_ = true;
  news_.notify_all();
}

void TaskNews::add_end(TaskRecord task) {
  std::lock_guard lock(mutex_);
  if (followers_.empty()) return;
  gone_.push_back(std::move(task));
  urgent_ = true;
  news_.notify_all();
}

void TaskNews::add_event(const activity::PipelineEvent& event) {
  std::lock_guard lock(mutex_);
  if (followers_.empty() || !event.task_id) return;
  pending_[*event.task_id].add(event);
  news_.notify_all();
}

void TaskNews::work(const std::stop_token& over) {
  std::unique_lock lock(mutex_);
  while (news_.wait(lock, over, [&] { return !pending_.empty() || !gone_.empty(); })) {
    news_.wait_for(lock, over, 250ms, [&] { return urgent_; });
    urgent_ = false;
    Pending pending = std::exchange(pending_, {});
    const std::vector<TaskRecord> gone = std::exchange(gone_, {});
    lock.unlock();
    tell(std::move(pending));
    for (const TaskRecord& task : gone) tell({task});
    lock.lock();
  }
}

void TaskNews::tell(Pending pending) {
  for (auto& [id, events] : pending) {
    std::optional<TaskRecord> task = find_(id);
    if (!task) continue;
    auto contents = events.take(task->run_id);
    tell({*std::move(task), std::move(contents.events), contents.dropped});
  }
}

void TaskNews::tell(const TaskUpdate& update) {
  for (const auto& follower : followers()) {
    std::lock_guard calls(follower->calls);
    if (!follower->gone) follower->listener(update);
  }
}

std::vector<std::shared_ptr<TaskNews::Follower>> TaskNews::followers() {
  std::vector<std::shared_ptr<Follower>> living;
  std::lock_guard lock(mutex_);
  std::erase_if(followers_, [](const auto& follower) { return follower.expired(); });
  for (const auto& follower : followers_)
    if (auto held = follower.lock()) living.push_back(std::move(held));
  return living;
}

}  // namespace torvane::tasks
