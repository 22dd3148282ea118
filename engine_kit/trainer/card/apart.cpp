#include "trainer/card/apart.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

#include "platform/descriptor.h"

namespace trainer::card {
namespace {

using torvane::platform::Descriptor;
using Clock = std::chrono::steady_clock;

constexpr char kEnd = '\n';  // of an answer that is complete

[[noreturn]] void answer(const Work& work, int pipe) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  constexpr rlimit kNoCoreDump{1, 1};  // 0 would still wake the desktop's crash reporter
  setrlimit(RLIMIT_CORE, &kNoCoreDump);
  // Who reads our streams doesn't wait for a driver that can't even be killed.
  const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
  dup2(nowhere, STDOUT_FILENO);
  dup2(nowhere, STDERR_FILENO);
  const std::string text = work() + kEnd;
  for (size_t done = 0; done < text.size();) {
    const ssize_t written = write(pipe, text.data() + done, text.size() - done);
    if (written <= 0) break;
    done += size_t(written);
  }
  _exit(0);
}

struct Child {
  pid_t id = -1;
  Descriptor answer;
};
Child start(const Work& work) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return {};
  Child child{.answer = Descriptor(ends[0])};
  const Descriptor theirs(ends[1]);
  child.id = fork();
  if (child.id == 0) answer(work, theirs.number());
  return child;
}

Answer wait_for(const Child& child, Clock::time_point end) {
  if (child.id < 0) return std::unexpected(Silence::kNoAnswer);
  std::string text;
  bool ended = false;
  while (!ended) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    pollfd ready{child.answer.number(), POLLIN, 0};
    if (poll(&ready, 1, std::max(0, int(left.count()))) <= 0) break;
    char bytes[4096];
    const ssize_t count = read(child.answer.number(), bytes, sizeof bytes);
    if (count > 0) text.append(bytes, size_t(count));
    ended = count <= 0;
  }
  kill(child.id, SIGKILL);
  waitpid(child.id, nullptr, ended ? 0 : WNOHANG);
  if (!ended) return std::unexpected(Silence::kNoAnswer);
  if (!text.ends_with(kEnd)) return std::unexpected(Silence::kCrashed);
  text.pop_back();
  return text;
}

}  // namespace

std::vector<Answer> ask_apart(const std::vector<Work>& works, std::chrono::milliseconds patience) {
  const auto end = Clock::now() + patience;
  std::vector<Child> children;
  for (const Work& work : works) children.push_back(start(work));
  std::vector<Answer> answers;
  for (const Child& child : children) answers.push_back(wait_for(child, end));
  return answers;
}

}  // namespace trainer::card
