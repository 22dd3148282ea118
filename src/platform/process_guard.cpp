#include "platform/process_guard.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <mutex>

#include "base/log.h"
#include "platform/descriptor.h"
#include "platform/process_start.h"
#include "platform/random.h"

namespace torvane::platform {
namespace {

// One small shell for the whole program. It reads until the other end of its input closes, which
// the system does when this program is gone, and then looks for our children by their environment.
// They may start others meanwhile, so it looks again until there are none.
constexpr const char* kScript = R"(
trap '' HUP INT QUIT TERM
while read -r line; do :; done
for round in 1 2 3 4 5 6 7 8 9 10; do
  found=$(grep -lsF "$0" /proc/[0-9]*/environ)
  [ -n "$found" ] || exit
  for file in $found; do
    process=${file#/proc/}
    process=${process%/environ}
    kill -s KILL -- "-$process"
    kill -s KILL "$process"
  done
  sleep 0.1
done
)";

class Guard {
 public:
  std::string value() {
    std::lock_guard lock(mutex_);
    if (!watches()) start();
    return value_;
  }

 private:
  bool watches() const {
    // After a fork the other process has a guard of its own.
    if (!line_.is_open() || owner_ != ::getpid()) return false;
    pollfd end = {line_.number(), 0, 0};
    return ::poll(&end, 1, 0) == 0;  // otherwise somebody has killed it
  }

  void start() {
    if (owner_ != ::getpid()) value_ = random_uuid().text();
    owner_ = ::getpid();
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    line_ = Descriptor(ends[0]);
    const Descriptor theirs(ends[1]);

    // Nothing else of our environment: the guard of a program that has started this one would take
    // ours for a child to be ended, and leave our children alone.
    const char* folders = std::getenv("PATH");
    const std::string path = std::string("PATH=") + (folders ? folders : "/usr/bin:/bin");
    const std::string variable = std::string(kGuardVariable) + "=" + value_;
    // In a session of its own it is out of reach of the terminal's signals, which end this program
    // first.
    const auto started = start_process({.program = "/bin/sh",
                                        .arguments = {"-c", kScript, variable},
                                        .environment = std::vector{path},
                                        .streams = {theirs.number(), -1, -1},
                                        .own_session = true});
    if (!started)
      log::warning("process", "Engines may outlive a killed program: {}", started.error().detail());
  }

  std::mutex mutex_;
  Descriptor line_;
  std::string value_;
  pid_t owner_ = 0;
};

}  // namespace

std::string guarded_by() {
  static Guard* guard = new Guard;  // never destroyed: threads may still run engines at exit
  return guard->value();
}

}  // namespace torvane::platform
