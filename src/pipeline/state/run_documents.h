// Reading and writing the state of a run, and what a failed run says when its end can't be saved.
#pragma once

#include "pipeline/state/state_file.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

Result<PipelineStateFile> load_pipeline_state(const project::ProjectPaths& paths);

Result<> save_pipeline_state(const project::ProjectPaths& paths, const PipelineStateFile& state);
// Says in a failure that the training could not be prepared.
Result<> save_training_state(const project::ProjectPaths& paths, const PipelineStateFile& state);

enum class TerminalStep { kWriteMetadata, kReadState, kWriteState };
ENUM_NAMES(TerminalStep, "write_terminal_metadata", "read_terminal_state", "write_terminal_state");

// When saving the end of a failed run fails too, the run's own error stays the result and only
// tells of the other one.
Error attach_terminal_failure(const Error& primary, TerminalStep step, const Error& secondary);

}  // namespace torvane::pipeline
