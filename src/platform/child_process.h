// Runs another program and everything that it starts, as one thing: it ends as a whole, when the
// program exits, when the run is cancelled or runs out of time, and when we are killed.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/cancel_token.h"
#include "base/engine_failure.h"
#include "base/result.h"

namespace torvane::platform {

enum class Stream : uint8_t { kOutput = 0, kErrors = 1 };

struct ChildProgram {
  Path executable;
  std::vector<std::string> arguments;
  std::vector<std::pair<std::string, std::string>> environment;  // added to ours
  std::optional<Path> working_directory;                         // ours when it is empty
  std::optional<std::chrono::milliseconds> time_limit;           // pauses don't count
};

// Called on the calling thread; while one runs, the child waits once its pipes are full.
struct ChildObserver {
  std::function<void(int process_id)> started;
  std::function<void(Stream, std::string_view bytes)> output;
  std::function<void()> second_passed;
};

// Blocks until the program and all its output have ended. Standard input is empty. Who can't be
// killed, because it waits for a dead disk, say, is left to itself after ten seconds.
// Errors: the system's when it can't be started, the token's reason, TimedOut.
Result<ProcessTermination> run_child(const ChildProgram& program, const CancelToken& cancel,
                                     const ChildObserver& observer);

// Stops all that run now, with everything that they have started, and lets them go on. No time
// limit runs meanwhile.
void pause_children();
void resume_children();

// What a process has used so far; nothing when it is gone.
struct ProcessUsage {
  std::chrono::nanoseconds processor_time;
  uint64_t memory_bytes;
};
std::optional<ProcessUsage> process_usage(int process_id);

}  // namespace torvane::platform
