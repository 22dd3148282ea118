#include "platform/interrupt.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

namespace torvane::platform {
namespace {

std::atomic<int> received = 0;

sigset_t ending_signals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
    // nohup and background shells have such a signal ignored, and want it so.
    struct sigaction action;
    if (::sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
      sigaddset(&signals, signal);
  }
  return signals;
}

}  // namespace

void cancel_on_interrupt(const CancelToken& token) {
  const sigset_t signals = ending_signals();
  // All later threads inherit the mask, so the signals reach only the one that waits for them.
  ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  std::thread([signals, token] {
    int signal = 0;
    if (::sigwait(&signals, &signal) != 0) return;
    received = signal;
    token.cancel();
    if (::sigwait(&signals, &signal) == 0) end_if_interrupted();
  }).detach();
}

void end_if_interrupted() {
  const int signal = received;
  if (signal == 0) return;
  std::signal(signal, SIG_DFL);
  sigset_t only;
  sigemptyset(&only);
  sigaddset(&only, signal);
  ::pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
  ::raise(signal);
}

bool errors_go_to_terminal() { return ::isatty(STDERR_FILENO) == 1; }

}  // namespace torvane::platform
