// GTK and WebKit belong to the main thread. Whatever another thread wants of them is brought there.
#pragma once

#include <functional>
#include <future>

#include "base/result.h"

namespace torvane::app {

// Later, in the order of the calls.
void on_main_loop(std::function<void()> work);

// Waits for the answer, which the work gives at once or later. Not for the main thread.
template <class T>
T ask_main_loop(std::function<void(std::function<void(T)> answer)> work) {
  auto answered = std::make_shared<std::promise<T>>();
  std::future<T> answer = answered->get_future();
  on_main_loop([work = std::move(work), answered] {
    work([answered](T value) { answered->set_value(std::move(value)); });
  });
  return answer.get();
}

}  // namespace torvane::app
