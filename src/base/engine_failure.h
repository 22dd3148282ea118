// How a child process ended, and the record of an engine run that failed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"

namespace torvane {
namespace json {
struct Type;
}

struct ProcessTermination {
  std::optional<int32_t> exit_code;  // absent when a signal ended the process
  std::optional<std::string> windows_status;
  std::optional<int32_t> signal;
  std::optional<bool> core_dumped;

  static ProcessTermination exited(int32_t code);
  static ProcessTermination signalled(int32_t signal, bool core_dumped);

  bool success() const { return exit_code == 0; }
  // Ended by a signal: the program crashed or was killed.
  bool crashed() const { return signal.has_value(); }
  std::string exit_code_text() const;  // "N/A" when a signal ended it
  // "exit_code: Some(1) (0x00000001)"
  std::string text() const;

  bool operator==(const ProcessTermination&) const = default;
  static const json::Type& json();  // in json/base_records.cpp
};

enum class FailureClass {
  kColmapCrash,
  kMapperStorage,
  kMapperSource,
  kBrushOutOfMemory,
  kBrushResourceLimit,
  kBrushDeviceLost,
  kBrushGpu,
  kBrushDataset,
};
ENUM_NAMES(FailureClass, "colmap_crash", "mapper_storage", "mapper_source", "brush_out_of_memory",
           "brush_resource_limit", "brush_device_lost", "brush_gpu", "brush_dataset");

// The trainer's last export failed at this iteration.
struct FinalExportFailure {
  std::string line;
  uint64_t iteration = 0;
  std::optional<int32_t> os_error;
};

struct EngineFailure {
  PipelineEngine engine = PipelineEngine::kSystem;
  std::string step;    // the engine's subcommand, or "train"
  std::string detail;  // evidence and the end of the engine's output
  ProcessTermination termination;
  std::optional<FailureClass> failure_class;
  bool heuristic = false;  // the class was guessed from the output's words
  bool no_usable_sparse_model = false;
  std::optional<FinalExportFailure> final_export;
  std::optional<uint64_t> last_splat_count;      // how large the trainer's model was by then
  std::vector<EngineFailure> previous_attempts;  // of the same step, oldest first
  std::vector<std::string> names;                // by which else it is known (failure_name.h)

  std::string text() const;
};

}  // namespace torvane
