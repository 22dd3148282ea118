// Captures that are added to a project must show something new.
#pragma once

#include "pipeline/inputs/generation_inputs.h"
#include "pipeline/reshoot/base_project/base_project.h"

namespace torvane::pipeline {

// Refuses a capture that lies in the project's folder, or has a file that the project was made
// from. Names and places of files play no part.
Result<> reject_reused_source_material(const ValidatedBaseProject& source,
                                       const CaptureFiles& capture, const CancelToken& cancel);

// One file's content is in both lists. Files that are gone count as none.
Result<bool> share_identical_file(const std::vector<Path>& a, const std::vector<Path>& b,
                                  const CancelToken& cancel);

}  // namespace torvane::pipeline
