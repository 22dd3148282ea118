#include "platform/interrupt.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <system_error>
#include <thread>

#include "platform/child_process.h"

namespace torvane::platform {
namespace {

std::atomic<int> received = 0;

sigset_t expected_signals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (int signal : {SIGINT, SIGTERM, SIGHUP, SIGTSTP}) {
    // nohup and background shells have such a signal ignored, and want it so.
    struct sigaction action;
    if (::sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
      sigaddset(&signals, signal);
  }
  return signals;
}

// Does what the signal does to a program that doesn't wait for it.
void let_through(int signal) {
  sigset_t only;
  sigemptyset(&only);
  sigaddset(&only, signal);
  ::pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
  ::raise(signal);
  ::pthread_sigmask(SIG_BLOCK, &only, nullptr);
}

}  // namespace

void cancel_on_interrupt(const CancelToken& token) {
  const sigset_t signals = expected_signals();
  // All later threads inherit the mask, so the signals reach only the one that waits for them.
  ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  const auto wait_for_them = [signals, token] {
    for (int signal = 0; ::sigwait(&signals, &signal) == 0;) {
      if (signal == SIGTSTP) {
        pause_children();
        let_through(signal);  // returns when the shell lets the program go on
        resume_children();
        continue;
      }
      end_if_interrupted();  // a second request
      received = signal;
      token.cancel();
    }
  };
  try {
    std::thread(wait_for_them).detach();
  } catch (const std::system_error&) {
    // The system gives no thread for it. The signals do what they do to other programs.
    ::pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
  }
}

void end_if_interrupted() {
  const int signal = received;
  if (signal == 0) return;
  std::signal(signal, SIG_DFL);
  let_through(signal);
}

bool errors_go_to_terminal() { return ::isatty(STDERR_FILENO) == 1; }
bool results_go_to_terminal() { return ::isatty(STDOUT_FILENO) == 1; }

}  // namespace torvane::platform
