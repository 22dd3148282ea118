// The captures that `merivon generate` is given: what they are, and what the user has answered to
// the questions that they raise.
#pragma once

#include "bin/merivon/command_line.h"
#include "bin/merivon/console.h"
#include "pipeline/inputs/capture_analysis.h"

namespace torvane::merivon {

struct Captures {
  presets::GenerationPolicy policy;
  Quality quality = Quality::kBalanced;
  pipeline::CaptureInputs inputs;                   // with absolute paths and the answers
  std::vector<pipeline::CaptureAnalysis> analyses;  // one for each capture
};

Result<Captures> inspect_captures(const Generate& request, const Console& console);

// Whether a model may be made of them. Where the user still has to say something, the refusal names
// all options that do so.
Result<> check_captures(const Generate& request, const Captures& captures, const Console& console);

}  // namespace torvane::merivon
