// What a phone has called the capture that it sent.
#pragma once

#include <optional>
#include <string>

#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {

// The title stands beside the files; their folder is named by time, title and id. Nothing for all
// other captures.
std::optional<std::string> phone_title(const CaptureFiles& source);

}  // namespace torvane::pipeline
