// The project that adds captures to a finished one: its name, and the records with which its run
// begins. The finished project stays as it is.
#pragma once

#include "pipeline/reshoot/base_project/confirmation.h"
#include "pipeline/state/project_creation.h"

namespace torvane::pipeline {

// Gives the project its name and the record of where it comes from.
void describe_reshoot(const ConfirmedReshoot& confirmed, const GenerationInputs& inputs,
                      NewProject& project);

// Nothing is finished yet. The options are the request's, with the fallbacks that the user allows
// for the whole run.
Result<ReshootState> first_reshoot_state(const ConfirmedReshoot& confirmed, ReshootOptions options,
                                         const GenerationInputs& inputs, const Uuid& project_id);

// The identities of all captures, in their order, as one text. Every capture must have its own.
Result<std::string> combined_input_identity(const CaptureInputs& captures);

}  // namespace torvane::pipeline
