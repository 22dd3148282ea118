#include "platform/process_guard.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <unistd.h>

#include <mutex>
#include <set>
#include <string>

#include "base/log.h"
#include "platform/descriptor.h"

extern char** environ;

namespace torvane::platform {
namespace {

// One small shell for the whole program. It hears of every group and reads until the other end of
// its input closes, which the system does when this program is gone.
constexpr const char* kScript = R"(
trap '' HUP INT QUIT TERM
groups=' '
while read -r change group; do
  case $change in
    +) groups="$groups$group " ;;
    -) groups="${groups%% $group *} ${groups#* $group }" ;;
  esac
done
[ "$groups" = ' ' ] || kill -s KILL -- $groups
)";

class Guard {
 public:
  void add(int group) {
    std::lock_guard lock(mutex_);
    groups_.insert(group);
    if (!tell('+', group)) restart();
  }
  void remove(int group) {
    std::lock_guard lock(mutex_);
    groups_.erase(group);
    if (!tell('-', group)) restart();
  }

 private:
  bool tell(char change, int group) {
    const std::string line = fmt::format("{} -{}\n", change, group);
    // After a fork the other process has a guard of its own.
    return input_.is_open() && owner_ == ::getpid() &&
           ::send(input_.number(), line.data(), line.size(), MSG_NOSIGNAL) ==
               static_cast<ssize_t>(line.size());
  }

  void restart() {
    if (groups_.empty()) return;
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    input_ = Descriptor(ends[0]);
    owner_ = ::getpid();
    const Descriptor theirs(ends[1]);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, theirs.number(), 0);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // Out of reach of the terminal's signals, which end this program first.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    const char* arguments[] = {"sh", "-c", kScript, nullptr};
    pid_t process = 0;
    const int error = ::posix_spawn(&process, "/bin/sh", &actions, &attributes,
                                    const_cast<char**>(arguments), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0) {
      log::warning("process", "Engines may outlive a killed program: {}", std::strerror(error));
      return;
    }
    for (int group : groups_) tell('+', group);
  }

  std::mutex mutex_;
  std::set<int> groups_;
  Descriptor input_;
  pid_t owner_ = 0;
};

Guard& guard() {
  static Guard* instance = new Guard;  // never destroyed: threads may still run engines at exit
  return *instance;
}

}  // namespace

void guard_process_group(int group) { guard().add(group); }
void release_process_group(int group) { guard().remove(group); }

}  // namespace torvane::platform
