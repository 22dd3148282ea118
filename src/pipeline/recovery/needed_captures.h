// Which captures a run still has to read when it goes on.
#pragma once

#include "pipeline/state/state_file.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// All its pictures are in the project.
bool is_taken_in(const project::ProjectPaths& paths, const InputCheckpoint& inputs,
                 const MaterialInput& material);

// A capture that has vanished isn't missed once it is taken in: its memory card is in the camera
// again, or the project was carried to another machine. Nothing when none is left.
std::optional<GenerationInputs> needed_captures(const project::ProjectPaths& paths,
                                                const InputCheckpoint& inputs);
// Fails when one of them has changed. Of photos that are taken in the content counts, not the date.
Result<> check_captures(const project::ProjectPaths& paths, const PipelineStateFile& state);

}  // namespace torvane::pipeline
