#include "base/threads.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <optional>
#include <system_error>

namespace torvane {
namespace {

thread_local RunScope run_scope;

Result<> call(const std::function<Result<>(size_t)>& work, size_t index) {
  try {
    return work(index);
  } catch (const std::exception& exception) {
    return fail(std::string(exception.what()));
  } catch (...) {
    return fail("background task failed");
  }
}

}  // namespace

const RunScope& current_run_scope() { return run_scope; }

RunScopeGuard::RunScopeGuard(RunScope scope)
    : before_(std::exchange(run_scope, std::move(scope))) {}
RunScopeGuard::~RunScopeGuard() { run_scope = std::move(before_); }

std::jthread start_worker(std::function<void()> work) {
  return std::jthread([scope = run_scope, work = std::move(work)]() mutable {
    RunScopeGuard guard(std::move(scope));
    work();
  });
}

Result<> parallel_for(size_t count, const CancelToken& cancel,
                      const std::function<Result<>(size_t)>& work, size_t threads) {
  std::atomic<size_t> next = 0;
  std::atomic<bool> stop = false;
  std::mutex mutex;
  size_t failed_index = count;
  std::optional<Error> failure;

  const auto run = [&] {
    while (!stop) {
      const size_t index = next++;
      if (index >= count) return;
      Result<> result = cancel.check();
      if (result) result = call(work, index);
      if (result) continue;
      stop = true;
      std::lock_guard lock(mutex);
      if (index < failed_index) {
        failed_index = index;
        failure = std::move(result).error();
      }
    }
  };

  if (threads == 0) threads = std::max(1u, std::thread::hardware_concurrency());
  {
    std::vector<std::jthread> workers;
    try {
      for (size_t i = 1; i < std::min(threads, count); ++i) workers.push_back(start_worker(run));
    } catch (const std::system_error&) {
      // The system gives no more threads. Those that there are do all the work.
    }
    run();
  }
  if (failure) return fail(*std::move(failure));
  return {};
}

Result<std::unique_lock<std::timed_mutex>> lock_unless_cancelled(std::timed_mutex& mutex,
                                                                 const CancelToken& cancel) {
  std::unique_lock lock(mutex, std::defer_lock);
  while (!lock.try_lock_for(std::chrono::milliseconds(50))) TRY(cancel.check());
  return lock;
}

void run_together(const std::vector<std::function<void()>>& jobs) {
  const auto run = [&](size_t i) -> Result<> {
    jobs[i]();
    return {};
  };
  (void)parallel_for(jobs.size(), {}, run, jobs.size());
}

}  // namespace torvane
