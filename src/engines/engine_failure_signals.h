// Tells from an engine's output why it failed.
//
//   EngineFailureSignals signals;
//   ... classify_engine_failure(signals, line);  // each line of both streams, as it comes
//   if (!output.success())
//     return fail(Error::engine_failed(
//         describe_engine_failure(PipelineEngine::kColmap, "mapper", output, signals)));
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "process/engine_process.h"

namespace torvane::engines {

// The first few lines of one kind.
using Evidence = std::vector<std::string>;

struct EngineFailureSignals {
  // The trainer's last export, which is the one that has to succeed.
  std::optional<uint64_t> expected_final_iteration;

  Evidence out_of_memory, buffer_too_big, device_lost, unsupported_feature;
  Evidence storage, dataset, no_model, non_finite_loss;
  Evidence exception;  // the last words of a C++ program, far above the end of its output
  bool no_sparse_model_seen = false;
  bool diagnostic_seen = false;
  bool gpu_initialization_started = false;
  bool gpu_initialization_completed = false;
  bool final_export_failure_seen = false;
  std::optional<FinalExportFailure> final_export;
};

void classify_engine_failure(EngineFailureSignals& signals, std::string_view line);

// `step` is COLMAP's subcommand, or "train".
EngineFailure describe_engine_failure(PipelineEngine engine, std::string step,
                                      const process::EngineProcessOutput& output,
                                      const EngineFailureSignals& signals);

// By the system, which does so when memory runs out, or by the user.
bool was_killed(const ProcessTermination& ended);
// Says so with an error that is no EngineFailure: who is killed has no time for a word.
Error with_end(const ProcessTermination& ended, const Error& error);

// ffprobe or ffmpeg has failed with this video. What the system has told them counts for more than
// that.
Error video_failure(const process::EngineProcessOutput& output, const Path& video,
                    std::string message);

}  // namespace torvane::engines
