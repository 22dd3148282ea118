// Threads for work that blocks. What a run carries along (its scope) is in force on every thread
// that is started here for it.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane {

// A value in force on this thread and, from the moment they start, on all threads that it starts
// through this file. presets/ keeps the run's configuration here.
using RunScope = std::shared_ptr<const void>;
const RunScope& current_run_scope();

// Makes a value current for its own lifetime. Guards end in reverse order on their thread.
class RunScopeGuard {
 public:
  explicit RunScopeGuard(RunScope scope);
  ~RunScopeGuard();
  RunScopeGuard(const RunScopeGuard&) = delete;
  RunScopeGuard& operator=(const RunScopeGuard&) = delete;

 private:
  RunScope before_;
};

// A thread in the caller's run scope. It is joined when the handle goes out of scope.
std::jthread start_worker(std::function<void()> work);

// Calls work(0) to work(count - 1) on up to `threads` threads (0: one a core), the calling one
// among them. Returns the failure with the lowest index; after a failure or a cancel no further
// call is begun. An exception in the work is a failure with its text.
Result<> parallel_for(size_t count, const CancelToken& cancel,
                      const std::function<Result<>(size_t)>& work, size_t threads = 0);

// Waits for its turn where others may take long, at most until cancelled.
Result<std::unique_lock<std::timed_mutex>> lock_unless_cancelled(std::timed_mutex& mutex,
                                                                 const CancelToken& cancel);

// Does different jobs at the same time and waits for all. Each keeps its own result; none throws.
void run_together(const std::vector<std::function<void()>>& jobs);

}  // namespace torvane
