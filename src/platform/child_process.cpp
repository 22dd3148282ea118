#include "platform/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/descriptor.h"
#include "platform/files.h"
#include "platform/process_guard.h"
#include "platform/process_start.h"

extern char** environ;

namespace torvane::platform {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

std::vector<std::string> merged_environment(const ChildProgram& program) {
  std::map<std::string, std::string> variables;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    const size_t equals = text.find('=');
    if (equals != std::string_view::npos)
      variables[std::string(text.substr(0, equals))] = text.substr(equals + 1);
  }
  for (const auto& [name, value] : program.environment) variables[name] = value;
  variables[kGuardVariable] = guarded_by();
  std::vector<std::string> merged;
  for (const auto& [name, value] : variables) merged.push_back(name + '=' + value);
  return merged;
}

// Those that run now.
std::mutex running_mutex;
std::set<pid_t> running_groups;
// Held while a process begins that isn't among them yet, so that no pause misses it.
std::mutex starting_mutex;

void signal_running(int signal) {
  for (const pid_t leader : running_groups) ::kill(-leader, signal);
}

// A clock that stands still while the children are paused. It is asked by a run that the system may
// wake before anybody could tell it of a pause.
class WorkingClock {
 public:
  Clock::duration now() {
    std::lock_guard lock(running_mutex);
    return (paused_since_ ? *paused_since_ : Clock::now()) - start_ - paused_;
  }
  // With the mutex held.
  void pause() {
    if (!paused_since_) paused_since_ = Clock::now();
  }
  void resume() {
    if (paused_since_) paused_ += Clock::now() - *paused_since_;
    paused_since_.reset();
  }

 private:
  const Clock::time_point start_ = Clock::now();
  Clock::duration paused_{};
  std::optional<Clock::time_point> paused_since_;
};
WorkingClock working_clock;

// A started process group. Ends and buries it at the latest when it goes out of scope.
class Group {
 public:
  explicit Group(pid_t leader) : leader_(leader) {
    std::lock_guard lock(running_mutex);
    running_groups.insert(leader);
  }
  ~Group() { end(); }
  Group(const Group&) = delete;
  Group& operator=(const Group&) = delete;

  // The leader's number stays taken until it has been waited for, so the signal can't hit others.
  // Nothing when it can't be killed.
  std::optional<ProcessTermination> end() {
    if (!ended_) {
      ended_ = true;
      {
        std::lock_guard lock(running_mutex);
        running_groups.erase(leader_);
      }
      ::kill(-leader_, SIGKILL);
      ::kill(leader_, SIGKILL);  // it may have joined another group
      termination_ = wait();
    }
    return termination_;
  }

 private:
  std::optional<ProcessTermination> wait() const {
    siginfo_t info = {};
    const auto deadline = Clock::now() + 10s;
    while (::waitid(P_PID, leader_, &info, WEXITED | WNOHANG) == 0 && info.si_pid == 0) {
      if (Clock::now() >= deadline) {
        log::warning("process", "Process {} can't be ended", leader_);
        return std::nullopt;
      }
      std::this_thread::sleep_for(1ms);
    }
    return info.si_code == CLD_EXITED
               ? ProcessTermination::exited(info.si_status)
               : ProcessTermination::signalled(info.si_status, info.si_code == CLD_DUMPED);
  }

  const pid_t leader_;
  bool ended_ = false;
  std::optional<ProcessTermination> termination_;
};

int poll_timeout(Clock::duration left) {
  const auto count = std::chrono::ceil<std::chrono::milliseconds>(left).count();
  return static_cast<int>(std::clamp<int64_t>(count, 0, 60'000));
}

}  // namespace

Result<ProcessTermination> run_child(const ChildProgram& program, const CancelToken& cancel,
                                     const ChildObserver& observer) {
  TRY(cancel.check());
  Pipe output = TRY(Pipe::make()), errors = TRY(Pipe::make());
  Pipe pipes[2] = {std::move(output), std::move(errors)};
  const Descriptor cancelled(::eventfd(0, EFD_CLOEXEC));
  if (!cancelled.is_open()) return fail(Error::io(errno));

  std::unique_lock starting(starting_mutex);
  const pid_t process =
      TRY(start_process({.program = program.executable,
                         .arguments = program.arguments,
                         .environment = merged_environment(program),
                         .streams = {-1, pipes[0].write.number(), pipes[1].write.number()},
                         .folder = program.working_directory.value_or(Path())}));
  Group group(process);
  starting.unlock();
  pipes[0].write.reset();
  pipes[1].write.reset();
  const Descriptor ended(static_cast<int>(::syscall(SYS_pidfd_open, process, 0)));
  if (!ended.is_open()) return fail(Error::io(errno));
  const auto wake = cancel.on_cancel([number = cancelled.number()] { ::eventfd_write(number, 1); });
  if (observer.started) observer.started(process);

  const auto start = working_clock.now();
  const auto deadline = program.time_limit ? start + *program.time_limit : Clock::duration::max();
  auto next_second = start + 1s;
  std::vector<char> buffer(1 << 18);
  // Passes on what is there, at most `limit` bytes. 0 when the stream has ended.
  const auto relay = [&](size_t stream, size_t limit) -> size_t {
    const ssize_t count =
        ::read(pipes[stream].read.number(), buffer.data(), std::min(limit, buffer.size()));
    if (count <= 0) return 0;
    const std::string_view bytes(buffer.data(), static_cast<size_t>(count));
    if (observer.output) observer.output(static_cast<Stream>(stream), bytes);
    return bytes.size();
  };

  for (bool has_ended = false; !has_ended;) {
    pollfd waits[] = {{pipes[0].read.number(), POLLIN, 0},
                      {pipes[1].read.number(), POLLIN, 0},
                      {ended.number(), POLLIN, 0},
                      {cancelled.number(), POLLIN, 0}};
    const int timeout = poll_timeout(std::min(next_second, deadline) - working_clock.now());
    if (::poll(waits, std::size(waits), timeout) == -1) {
      if (errno == EINTR) continue;
      return fail(Error::io(errno));
    }
    TRY(cancel.check());
    const auto time = working_clock.now();
    has_ended = waits[2].revents != 0;
    if (time >= deadline && !has_ended) {
      return fail(Error::io(IoKind::kTimedOut, fmt::format("time limit of {} ms reached",
                                                           program.time_limit->count())));
    }
    if (time >= next_second) {
      next_second += 1s;
      if (observer.second_passed) observer.second_passed();
    }
    for (size_t i = 0; i < 2; ++i)
      if (waits[i].revents != 0 && relay(i, buffer.size()) == 0) pipes[i].read.reset();
  }

  // What the program wrote is in the pipes by now. They needn't end: a process that has left the
  // group may hold them open, and is not waited for.
  const std::optional<ProcessTermination> termination = group.end();
  if (!termination) return fail(Error::io(IoKind::kOther, "the process doesn't end"));
  for (size_t i = 0; i < 2; ++i) {
    int left = 0;
    if (pipes[i].read.is_open()) ::ioctl(pipes[i].read.number(), FIONREAD, &left);
    while (left > 0) {
      const size_t count = relay(i, static_cast<size_t>(left));
      if (count == 0) break;
      left -= static_cast<int>(count);
    }
  }
  TRY(cancel.check());
  return *termination;
}

void pause_children() {
  std::scoped_lock lock(starting_mutex, running_mutex);
  working_clock.pause();
  signal_running(SIGSTOP);
}

void resume_children() {
  std::lock_guard lock(running_mutex);
  working_clock.resume();
  signal_running(SIGCONT);
}

std::optional<ProcessUsage> process_usage(int process_id) {
  const Path folder = Path("/proc") / std::to_string(process_id);
  const auto stat = read_file(folder / "stat");
  const auto memory = read_file(folder / "statm");
  if (!stat || !memory) return std::nullopt;
  // The second field is the program's name in brackets, which may itself hold spaces and brackets.
  const std::vector<std::string_view> fields =
      split(std::string_view(*stat).substr(stat->rfind(')') + 1), ' ');
  const std::vector<std::string_view> pages = split(*memory, ' ');
  if (fields.size() < 14 || pages.size() < 2) return std::nullopt;
  const auto user = parse_number<uint64_t>(fields[12]), system = parse_number<uint64_t>(fields[13]);
  const auto resident = parse_number<uint64_t>(pages[1]);
  if (!user || !system || !resident) return std::nullopt;
  return ProcessUsage{
      .processor_time = std::chrono::nanoseconds((*user + *system) * 1'000'000'000 /
                                                 static_cast<uint64_t>(::sysconf(_SC_CLK_TCK))),
      .memory_bytes = *resident * static_cast<uint64_t>(::sysconf(_SC_PAGESIZE))};
}

}  // namespace torvane::platform
