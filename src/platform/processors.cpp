#include "platform/processors.h"

#include <algorithm>
#include <cstdlib>
#include <thread>

namespace torvane::platform {

double free_threads() {
  const double threads = std::max(1u, std::thread::hardware_concurrency());
  double waiting[2] = {};  // on the average of one minute and of five
  if (::getloadavg(waiting, 2) != 2) return threads;
  return threads * threads / (threads + waiting[1]);
}

}  // namespace torvane::platform
