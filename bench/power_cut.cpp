// power_cut [--xfs] [CUTS [TRIAL...]]: does what users do on a disk of its own and cuts its power,
// each time at another moment: what the disk had not been given yet is lost. Says how often
// something was then not as somebody had been told, or neither as before nor as after.
//
// Needs root, for a file that is mounted as a disk.
#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <random>

#include "base/log.h"
#include "platform/test_disk.h"
#include "power_cut_trials.h"

namespace torvane {
namespace {

using Clock = std::chrono::steady_clock;

void run(const std::string& command) {
  if (std::system((command + " >/dev/null").c_str()) != 0) give_up("Failed: " + command);
}

class Disk {
 public:
  explicit Disk(bool xfs) : xfs_(xfs) {
    // It goes with this process, however that ends.
    if (::unshare(CLONE_NEWNS) != 0) give_up("Only root can mount a disk");
    run("mount --make-rprivate /");
    must(platform::create_folders(path));
  }

  void make_empty() const {
    run(fmt::format("truncate -s 0 {0} && truncate -s 400M {0}", shown(image_)));
    run(fmt::format("{} {}", xfs_ ? "mkfs.xfs -qf" : "mkfs.ext4 -qF", shown(image_)));
    mount();
  }
  void mount() const { run(fmt::format("mount -o loop {} {}", shown(image_), shown(path))); }
  void unmount() const { run(fmt::format("umount {}", shown(path))); }

  void write_all() const {
    const int folder = ::open(path.c_str(), O_RDONLY);
    ::syncfs(folder);
    ::close(folder);
  }
  // What a disk holds at most 30 seconds later: names, but not the content of files.
  void commit_names() const {
    const int file = ::open((path / "other").c_str(), O_CREAT | O_WRONLY, 0600);
    ::fsync(file);
    ::close(file);
  }
  void cut_power() const {
    constexpr uint32_t kWithoutItsJournal = 2;
    const int folder = ::open(path.c_str(), O_RDONLY);
    if (::ioctl(folder, _IOR('X', 125, uint32_t), &kWithoutItsJournal) != 0)
      give_up("This kernel can't shut the file system down");
    ::close(folder);
  }

 private:
  const platform::TemporaryFolder folder_;
  const Path image_ = folder_.path() / "disk";
  const bool xfs_;

 public:
  const Path path = folder_.path() / "mounted";
};

// A process that tells line by line how far it is.
class Worker {
 public:
  explicit Worker(const Path& disk,
                  const std::function<void(const std::function<void(std::string)>&)>& work) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) give_up("No pipe");
    process_ = ::fork();
    if (process_ == 0) {
      setenv("XDG_DATA_HOME", (disk / "data").c_str(), 1);
      setenv("HOME", disk.c_str(), 1);
      log::set_filter("off");  // a disk without power fails in many places
      const auto tell = [&](std::string line) {
        line += '\n';
        if (::write(ends[1], line.data(), line.size()) < 0) std::_Exit(1);
      };
      try {
        work(tell);
      } catch (const std::runtime_error& failure) {
        tell(std::string(kFailed) + failure.what());
      }
      for (;;) ::pause();  // its files stay open, as those of a program do
    }
    ::close(ends[1]);
    news_ = ::fdopen(ends[0], "r");
  }
  ~Worker() {
    ::kill(process_, SIGKILL);
    ::waitpid(process_, nullptr, 0);
    std::fclose(news_);
  }
  std::string next() const {
    char line[1000];
    if (!std::fgets(line, sizeof line, news_)) give_up("A process has ended");
    if (std::string_view(line).starts_with(kFailed)) give_up(line);
    return std::string(line, std::strlen(line) - 1);
  }
  // Nothing when there is no news by then.
  std::string next_within(std::chrono::microseconds time) const {
    pollfd news{::fileno(news_), POLLIN, 0};
    const auto seconds = std::chrono::floor<std::chrono::seconds>(time);
    const timespec limit{.tv_sec = seconds.count(), .tv_nsec = (time - seconds).count() * 1000};
    return ::ppoll(&news, 1, &limit, nullptr) == 1 ? next() : "";
  }

 private:
  static constexpr const char* kFailed = "It failed before the cut: ";
  pid_t process_;
  std::FILE* news_;
};

struct Cutter {
  Disk disk;
  std::mt19937 random{1};
  std::chrono::microseconds duration{};  // of the trial's work

  // What is wrong afterwards.
  std::string cut_once(const Trial& trial, int round) {
    disk.make_empty();
    std::string told;
    {
      const Worker worker(disk.path, [&](const auto& tell) {
        platform::TestDisk::has_links = trial.disk_has_links;
        const auto begin = [&] {
          disk.write_all();
          tell("begun");
        };
        tell(trial.work(disk.path, begin));
      });
      worker.next();
      const auto begun = Clock::now();
      // Every third cut comes while the work is done.
      if (round % 3 == 2) {
        std::uniform_int_distribution<int64_t> moments(0, duration.count());
        told = worker.next_within(std::chrono::microseconds(moments(random)));
      } else {
        told = worker.next();
        duration = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - begun);
      }
      if (round % 3 != 0) disk.commit_names();
      disk.cut_power();
    }
    disk.unmount();
    disk.mount();
    std::string fault;
    {
      const Worker finder(disk.path,
                          [&](const auto& tell) { tell(trial.find_fault(disk.path, told)); });
      fault = finder.next();
    }
    disk.unmount();
    return fault;
  }
};

int cut_power(bool xfs, int cuts, const std::vector<std::string>& chosen) {
  Cutter cutter{Disk(xfs)};
  int all_faults = 0;
  for (const Trial& trial : kTrials) {
    if (!chosen.empty() && std::ranges::count(chosen, trial.name) == 0) continue;
    std::map<std::string, int> faults;
    int wrong = 0;
    for (int round = 0; round < cuts; ++round)
      if (const std::string fault = cutter.cut_once(trial, round); !fault.empty())
        ++faults[fault], ++wrong;
    fmt::print("{:17} {:3} cuts {:3} wrong\n", trial.name, cuts, wrong);
    for (const auto& [fault, count] : faults) fmt::print("{:>8} times {}\n", count, fault);
    std::fflush(stdout);
    all_faults += wrong;
  }
  return all_faults == 0 ? 0 : 1;
}

}  // namespace
}  // namespace torvane

int main(int count, char** arguments) {
  std::vector<std::string> words(arguments + 1, arguments + count);
  const bool xfs = std::erase(words, "--xfs") > 0;
  const int cuts = words.empty() ? 12 : std::atoi(words[0].c_str());
  if (cuts < 1 || ::getuid() != 0) {
    fmt::print(stderr, "power_cut [--xfs] [CUTS [TRIAL...]], as root\n");
    return 2;
  }
  if (!words.empty()) words.erase(words.begin());
  try {
    return torvane::cut_power(xfs, cuts, words);
  } catch (const std::runtime_error& failure) {
    fmt::print(stderr, "{}\n", failure.what());
    return 1;
  }
}
