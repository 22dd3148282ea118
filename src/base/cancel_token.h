// How a run is told to stop. A token is a cheap, shared handle; it is passed down and asked at
// every wait. A child ends with its parent, never the other way round.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/result.h"

namespace torvane {

class CancelToken {
 public:
  CancelToken();

  CancelToken child() const;

  // The user's cancelling. A second call changes nothing.
  void cancel() const { cancel(Error::cancelled()); }
  // Ends the work under this token for a reason of our own, which check() then gives.
  void cancel(Error reason) const;

  bool cancelled() const;
  // The reason once cancelled. Put TRY around it.
  Result<> check() const;
  // Sleeps, at most until cancelled. True when cancelled.
  bool wait_for(std::chrono::nanoseconds duration) const;

  // Runs the function once on cancelling, on the cancelling thread, or at once when that has
  // already happened. After the returned handle is gone the function does not run any more.
  using Callback = std::shared_ptr<const void>;
  [[nodiscard]] Callback on_cancel(std::function<void()> function) const;

 private:
  struct State;
  explicit CancelToken(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

}  // namespace torvane
