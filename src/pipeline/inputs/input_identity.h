// A capture is analysed once and used later. Its identity tells whether its files are still the
// same.
#pragma once

#include "base/result.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {

Result<std::string> compute_input_identity(const CaptureFiles& source);

// "INPUT_CHANGED: ...", which names the video, the folder or the first of the photos.
std::unexpected<Error> input_changed_error(const CaptureFiles& source);
// "INPUT_CHANGED: ..." of one file that a run still needs: it goes on when that is as it was.
std::unexpected<Error> input_changed_error(const Path& file);

// Fails with "INPUT_CHANGED: ..." when a capture is not what its recorded identity says. Captures
// without one are passed over. A reconstruction is validated instead.
Result<> check_inputs_unchanged(const GenerationInputs& inputs);

}  // namespace torvane::pipeline
