// The reconstruction once more, with the planned frames, in a workspace of its own. Nothing of the
// run's is changed.
#pragma once

#include "pipeline/run/run.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {

struct JoinedModel {
  std::vector<PreparedCapture> sources;  // the run's, with their new frames
  std::vector<std::string> additions;
  reconstruction::SparseRegistration registration;
};

// Takes each source's `bridge_frames` from its video. Their features and their matches with the
// frames around them join those that the run has found. The mapper goes on with the run's model,
// and begins anew only where that leads nowhere: either can leave parts that the other one joins.
// Fails unless more of the run's pictures find their place than before, nearly all that had one
// among them. The workspace must not exist.
Result<JoinedModel> run_joint_bridge(const Run& run);

}  // namespace torvane::pipeline
