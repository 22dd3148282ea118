// The first way of adding to a finished project took captures of its one camera alone, in their
// very size. Pages that don't ask for today's way (recipe 2) are answered by its rules.
#pragma once

#include "pipeline/reshoot/base_project/capture_probe.h"

namespace torvane::pipeline {

// Fails for panoramas and several cameras, too.
Result<BaseProjectInspection> check_reshoot_eligibility(const Uuid& project_id,
                                                        const CancelToken& cancel);

// For the project's own quality. Fails for captures that the project was made of.
Result<ReshootInputProbe> check_reshoot_resolution(const engines::EnginePaths& engines,
                                                   ReshootProbeRequest request,
                                                   process::RunContext& run);

}  // namespace torvane::pipeline
