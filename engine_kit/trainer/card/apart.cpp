#include "trainer/card/apart.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "platform/descriptor.h"

namespace trainer::card {
namespace {

constexpr char kEnd = '\n';  // of an answer that is complete

[[noreturn]] void answer(const std::function<std::string()>& work, int pipe) {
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

}  // namespace

std::expected<std::string, Silence> ask_apart(const std::function<std::string()>& work,
                                              std::chrono::milliseconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(Silence::kNoAnswer);
  const torvane::platform::Descriptor ours(ends[0]);
  torvane::platform::Descriptor theirs(ends[1]);
  const pid_t child = fork();
  if (child == 0) answer(work, theirs.number());
  theirs.reset();
  if (child < 0) return std::unexpected(Silence::kNoAnswer);

  std::string text;
  bool ended = false;
  while (!ended) {
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    pollfd ready{ours.number(), POLLIN, 0};
    if (left.count() <= 0 || poll(&ready, 1, int(left.count())) <= 0) break;
    char bytes[4096];
    const ssize_t count = read(ours.number(), bytes, sizeof bytes);
    if (count > 0) text.append(bytes, size_t(count));
    ended = count <= 0;
  }
  kill(child, SIGKILL);
  waitpid(child, nullptr, ended ? 0 : WNOHANG);
  if (!ended) return std::unexpected(Silence::kNoAnswer);
  if (!text.ends_with(kEnd)) return std::unexpected(Silence::kCrashed);
  text.pop_back();
  return text;
}

}  // namespace trainer::card
