#include "platform/processors.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"

namespace torvane::platform {
namespace {

constexpr int kNiceness = 10;
constexpr double kShareBesideOthers = 0.1;  // of a processor that another program wants, too

// Of the whole machine. Averages over minutes would count what has ended.
double running_threads() {
  const std::string load = read_file("/proc/loadavg").value_or("");  // "0.20 0.18 0.12 3/480 7921"
  const std::vector<std::string_view> fields = split(load, ' ');
  if (fields.size() < 4) return 0;
  return static_cast<double>(
      parse_number<uint64_t>(fields[3].substr(0, fields[3].find('/'))).value_or(0));
}

bool is_running(const Path& thread) {
  const std::string stat = read_file(thread / "stat").value_or("");
  return std::string_view(stat).substr(stat.rfind(')') + 1).starts_with(" R");
}

uint64_t running_threads_below(const Path& process) {
  uint64_t running = 0;
  const Path threads = process / "task";
  for (const std::string& thread : list_folder(threads).value_or(std::vector<std::string>())) {
    running += is_running(threads / thread) ? 1 : 0;
    const std::string children = read_file(threads / thread / "children").value_or("");
    for (const std::string_view child : split(children, ' '))
      if (!child.empty()) running += running_threads_below(Path("/proc") / child);
  }
  return running;
}

// A program may be allowed only some of the processors.
double usable_share() {
  const double all = std::max(1u, std::thread::hardware_concurrency());
  cpu_set_t usable;
  if (::sched_getaffinity(0, sizeof usable, &usable) != 0) return 1;
  return std::clamp(CPU_COUNT(&usable) / all, 1 / all, 1.0);
}

}  // namespace

uint64_t own_running_threads() { return running_threads_below("/proc/self"); }

double free_threads() {
  constexpr int kLooks = 10;
  double others = 0;
  for (int i = 0; i < kLooks; ++i) {
    if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const double all = running_threads();
    others += std::max(all - static_cast<double>(own_running_threads()), 0.0) / kLooks;
  }
  const double threads = std::max(1u, std::thread::hardware_concurrency());
  return usable_share() * (threads - (1 - kShareBesideOthers) * std::min(others, threads));
}

void give_way_to_others() {
  if (::nice(kNiceness) == -1) return;  // on Linux a thread's own. Without it all goes on as well
}

}  // namespace torvane::platform
