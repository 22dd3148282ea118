// Which captures a run still has to read, and whether they are the ones that were taken in.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// All its pictures are in the project: its own files are asked only for further ones.
bool is_taken_in(const project::ProjectPaths& paths, const InputCheckpoint& inputs,
                 const CaptureInput& capture);

// A capture that has vanished isn't missed once it is taken in: its memory card is in the camera
// again, or the project was carried to another machine. Nothing when none is left.
std::optional<GenerationInputs> needed_captures(const project::ProjectPaths& paths,
                                                const InputCheckpoint& inputs);

// The first stage of a generation. Captures that aren't taken in yet are read and recorded, or
// compared with their record: what they hold counts, not their dates. The user is told which of the
// others have changed, as the model doesn't follow them.
Result<> record_captures(Run& run);

// Whether the files of a capture still hold what they held when it was taken in. To be asked before
// and after something is read from them; it fails as confirm_capture() does.
Result<> check_capture_unchanged(const Run& run, const CaptureInput& capture);

}  // namespace torvane::pipeline
