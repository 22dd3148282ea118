// When captures are added to a finished project, the model must hold frames of both: otherwise it
// would show another place, or nothing new.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/state/state_file.h"

namespace torvane::pipeline {

std::unexpected<Error> captures_not_joined_error();

// The proof for this sparse model; nothing for a run that adds nothing to a project.
Result<std::optional<ConnectionProof>> verify_reshoot_connection(const PipelineStateFile& state,
                                                                 const Path& model,
                                                                 const CancelToken& cancel);

struct ReshootHistory {
  std::set<std::string> source_names, new_names;  // of the frames
  std::string identity;
};
Result<ReshootHistory> check_reshoot_history(const PipelineStateFile& state);

}  // namespace torvane::pipeline
