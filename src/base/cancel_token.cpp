#include "base/cancel_token.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>

namespace torvane {

using StopCallback = std::stop_callback<std::function<void()>>;

struct CancelToken::State {
  std::stop_source stop;
  mutable std::mutex mutex;
  std::condition_variable_any changed;
  std::optional<Error> reason;
  std::shared_ptr<State> parent;
  std::optional<StopCallback> from_parent;

  void cancel(Error why) {
    {
      std::lock_guard lock(mutex);
      if (reason) return;
      reason = std::move(why);
    }
    stop.request_stop();
  }
};

CancelToken::CancelToken() : state_(std::make_shared<State>()) {}

CancelToken CancelToken::child() const {
  auto state = std::make_shared<State>();
  state->parent = state_;
  // The callback is a member of the state it uses, and its destructor waits for a running call.
  state->from_parent.emplace(state_->stop.get_token(), [state = state.get()] {
    std::unique_lock lock(state->parent->mutex);
    const Error reason = *state->parent->reason;
    lock.unlock();
    state->cancel(reason);
  });
  return CancelToken(std::move(state));
}

void CancelToken::cancel(Error reason) const { state_->cancel(std::move(reason)); }

bool CancelToken::cancelled() const { return state_->stop.stop_requested(); }

Result<> CancelToken::check() const {
  if (!cancelled()) return {};
  std::lock_guard lock(state_->mutex);
  return fail(*state_->reason);
}

bool CancelToken::wait_for(std::chrono::nanoseconds duration) const {
  std::unique_lock lock(state_->mutex);
  state_->changed.wait_for(lock, state_->stop.get_token(), duration, [] { return false; });
  return cancelled();
}

CancelToken::Callback CancelToken::on_cancel(std::function<void()> function) const {
  return std::make_shared<const StopCallback>(state_->stop.get_token(), std::move(function));
}

}  // namespace torvane
