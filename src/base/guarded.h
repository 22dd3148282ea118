// A value that nobody reaches without holding its lock: the compiler finds whoever forgets.
//
//   Guarded<std::vector<Uuid>> ids;
//   ids.hold()->push_back(id);            // locked until the end of the statement
//   const auto held = ids.hold();         // or as long as this is there
#pragma once

#include <mutex>

namespace torvane {

template <class T, class Mutex = std::mutex>
class Guarded {
 public:
  using Lock = std::unique_lock<Mutex>;

  class Held {
   public:
    Held(T& value, Lock lock) : lock_(std::move(lock)), value_(value) {}
    T& operator*() const { return value_; }
    T* operator->() const { return &value_; }
    // For condition variables, which release it while they wait.
    Lock& lock() { return lock_; }

   private:
    Lock lock_;
    T& value_;
  };

  Held hold() const { return Held(value_, Lock(mutex_)); }
  // For those who get the lock in their own way, as with a limit of time. They must hold it.
  Held hold(Lock lock) const { return Held(value_, std::move(lock)); }
  Mutex& mutex() const { return mutex_; }

 private:
  mutable Mutex mutex_;
  mutable T value_;
};

}  // namespace torvane
