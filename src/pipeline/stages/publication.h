// What publishing a model does around the exchange of final.ply itself.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Finishes the publication that an earlier run had begun; true when the run has its result now.
Result<bool> recover_publication(Run& run);

// Proves by the sparse model that a run which adds captures to a project has joined the two, and
// keeps the proof. Other runs pass.
Result<> record_connection_proof(Run& run, const Path& sparse_model,
                                 const std::optional<std::string>& candidate_sha256 = {});

}  // namespace torvane::pipeline
