#include "trainer/workers.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace trainer {
namespace {

// A helper may still hold a job that is over. It finds no piece left and so never calls the work,
// which is gone by then.
struct Job {
  size_t count;
  const std::function<void(size_t)>* work;
  std::atomic<size_t> next = 0, done = 0;
  std::mutex mutex;
  std::exception_ptr failure;

  void help() {
    for (size_t i; (i = next++) < count;) {
      try {
        (*work)(i);
      } catch (...) {
        std::lock_guard lock(mutex);
        failure = std::current_exception();
      }
      if (++done == count) done.notify_all();
    }
  }
};

// Waits for a change; at first awake, because the next piece of work mostly comes at once.
template <class T>
void await_change(const std::atomic<T>& value, T old) {
  for (int i = 0; i < 2000; ++i) {
    if (value != old) return;
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
  }
  value.wait(old);
}

class Workers {
 public:
  Workers() {
    for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i) {
      threads_.emplace_back([this](const std::stop_token& stop) { serve(stop); });
    }
  }
  ~Workers() {
    for (auto& thread : threads_) thread.request_stop();
    ++calls_;
    calls_.notify_all();
  }

  void run(size_t count, const std::function<void(size_t)>& work) {
    const auto job = std::make_shared<Job>(count, &work);
    if (count > 1) {
      std::unique_lock lock(mutex_);
      job_ = job;
      lock.unlock();
      ++calls_;
      calls_.notify_all();
    }
    job->help();
    for (size_t done; (done = job->done) < count;) await_change(job->done, done);
    if (job->failure) std::rethrow_exception(job->failure);
  }

 private:
  void serve(const std::stop_token& stop) {
    for (uint32_t seen = 0; !stop.stop_requested();) {
      await_change(calls_, seen);
      seen = calls_;
      std::unique_lock lock(mutex_);
      const auto job = job_;
      lock.unlock();
      if (job) job->help();
    }
  }

  std::mutex mutex_;
  std::shared_ptr<Job> job_;
  std::atomic<uint32_t> calls_ = 0;
  std::vector<std::jthread> threads_;
};

}  // namespace

void in_parallel(size_t count, const std::function<void(size_t)>& work) {
  static Workers workers;
  if (count > 0) workers.run(count, work);
}

}  // namespace trainer
