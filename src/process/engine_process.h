// The one way to run an outside engine.
#pragma once

#include "platform/files.h"
#include "process/run_context.h"

namespace torvane::process {

struct EngineProcessRequest {
  Path executable;
  std::vector<std::string> arguments;
  std::vector<std::pair<std::string, std::string>> environment;  // added to ours
  std::optional<Path> working_directory;
  std::optional<std::chrono::milliseconds> time_limit;
  // A child of the run's token, to end this engine alone.
  std::optional<CancelToken> cancel;
  // The run's section is appended: what was called, all output as it came, how it ended.
  std::optional<Path> log_path;
  // Keep only the last bytes of each stream; otherwise everything is kept.
  std::optional<size_t> output_tail_limit;
  // Standard output is a document of at most this many bytes: the first ones are kept and no lines
  // of it reported. More of it is an error when the engine reports success.
  std::optional<size_t> structured_stdout_limit;
  ProcessObserver observer;
  bool measure_resources = false;  // and tell the observer
};

struct EngineProcessOutput {
  std::string standard_output;
  std::string standard_error;
  ProcessTermination termination;

  bool success() const { return termination.success(); }
  // For those who look for something that may stand in either.
  std::string both_streams() const { return standard_output + "\n" + standard_error; }
};

// Begins the section of each run in a log.
inline constexpr std::string_view kSectionStart = "executable: ";

// To write at its end. A missing folder is made, but none around it: a project that was moved away
// must not begin again in its old place.
Result<platform::File> open_engine_log(const Path& path);

// What a message quotes of an engine's output: the end of what it wrote to standard error, or to
// standard output when that is blank.
std::string process_output_tail(const EngineProcessOutput& output);

// Blocks until the engine and everything it started have ended. An exit code other than 0 is no
// error here: callers know what it means. Errors: EngineMissing, EngineStart, EngineTimeout,
// Io and, when the run is cancelled, the token's reason.
Result<EngineProcessOutput> run_engine_process(const EngineProcessRequest& request,
                                               RunContext& run);

}  // namespace torvane::process
