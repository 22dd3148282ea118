#include "front/program.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace front {
namespace {

constexpr int kForwarded[] = {SIGHUP, SIGINT, SIGTERM};
volatile sig_atomic_t child = 0;

void forward(int signal) {
  if (child > 0) kill(child, signal);
}

void read_lines(int descriptor, const std::function<void(std::string_view)>& line) {
  std::string text;
  char buffer[65536];
  for (;;) {
    const ssize_t count = read(descriptor, buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    text.append(buffer, count);
    size_t start = 0;
    for (size_t end; (end = text.find('\n', start)) != text.npos; start = end + 1)
      line(std::string_view(text).substr(start, end - start));
    text.erase(0, start);
    // Written before long work, which ends the line: "Matching block [1/4, 2/4]".
    if (text.ends_with(']')) {
      line(text);
      text.clear();
    }
  }
  if (!text.empty()) line(text);
}

}  // namespace

void become(const std::string& program, const Arguments& arguments) {
  std::vector<char*> pointers = {const_cast<char*>(program.c_str())};
  for (const std::string& argument : arguments)
    pointers.push_back(const_cast<char*>(argument.c_str()));
  pointers.push_back(nullptr);
  execv(program.c_str(), pointers.data());
  std::fprintf(stderr, "%s: %s\n", program.c_str(), std::strerror(errno));
  _exit(127);
}

int run(const std::string& program, const Arguments& arguments,
        const std::function<void(std::string_view)>& line) {
  int output[2] = {-1, -1};
  if (line && pipe2(output, O_CLOEXEC) != 0) {
    std::perror("pipe");
    std::exit(1);
  }
  // Until the child is known, a signal has to wait.
  sigset_t forwarded, before;
  sigemptyset(&forwarded);
  for (const int signal : kForwarded) sigaddset(&forwarded, signal);
  sigprocmask(SIG_BLOCK, &forwarded, &before);

  const pid_t parent = getpid();
  const pid_t started = fork();
  if (started < 0) {
    std::perror("fork");
    std::exit(1);
  }
  if (started == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) _exit(1);
    if (line) {
      dup2(output[1], STDOUT_FILENO);
      dup2(output[1], STDERR_FILENO);
    }
    sigprocmask(SIG_SETMASK, &before, nullptr);
    become(program, arguments);
  }

  child = started;
  struct sigaction action {};
  action.sa_handler = forward;
  struct sigaction earlier[std::size(kForwarded)];
  for (size_t i = 0; i < std::size(kForwarded); ++i) sigaction(kForwarded[i], &action, &earlier[i]);
  sigprocmask(SIG_SETMASK, &before, nullptr);
  if (line) {
    close(output[1]);
    read_lines(output[0], line);
    close(output[0]);
  }
  int status = 0;
  while (waitpid(started, &status, 0) < 0 && errno == EINTR) {
  }
  child = 0;
  for (size_t i = 0; i < std::size(kForwarded); ++i) sigaction(kForwarded[i], &earlier[i], nullptr);
  return status;
}

void end_like(int wait_status) {
  std::fflush(nullptr);
  if (WIFSIGNALED(wait_status)) {
    const rlimit no_core{};
    setrlimit(RLIMIT_CORE, &no_core);
    signal(WTERMSIG(wait_status), SIG_DFL);
    raise(WTERMSIG(wait_status));
  }
  _exit(WIFEXITED(wait_status) ? WEXITSTATUS(wait_status) : 1);
}

}  // namespace front
