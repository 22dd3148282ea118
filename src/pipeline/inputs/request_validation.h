// May a generation be made from what a request names? Asked before a task is created, started or
// continued.
#pragma once

#include "base/failure_name.h"
#include "engines/engine_paths.h"
#include "pipeline/inputs/capture_analysis.h"
#include "presets/generation_policy.h"
#include "process/run_context.h"

namespace torvane::pipeline {

// How photos of one source are given to cameras, as `cameraGroupingPolicyVersion`: 1 wants them all
// of one stored size, 2 also takes them upright and level. Requests of older versions have none.
inline constexpr uint32_t kCameraGroupingPolicy = 2;

struct InputRules {
  presets::GenerationPolicy policy;
  std::optional<uint32_t> camera_grouping_policy = kCameraGroupingPolicy;
  Quality quality = Quality::kFast;
};

// "CONFIRMATION_REQUIRED", with the question for whoever asks the user.
std::unexpected<Error> unanswered(FailureName question);

// With several captures the user must know which one is meant.
Error about_capture(const Error& error, const CaptureInput& capture);

// Before somebody makes a model of it. Photos whose sizes differ are refused where the policy can't
// give them to cameras; without one they aren't. The refusal names the capture.
Result<CaptureAnalysis> look_at_capture(
    const engines::EnginePaths& engines, const CaptureInput& capture, Quality quality,
    const std::optional<presets::GenerationPolicy>& policy, process::RunContext& run,
    std::optional<uint32_t> grouping_policy = kCameraGroupingPolicy);

// Looks at every capture. Fails with "INPUT_CHANGED: ..." when one is not the one that was
// inspected, and with "CONFIRMATION_REQUIRED" where the user still has to agree; the context then
// names the question: "small_images", "image_order" or "input_projection".
Result<> validate_generation_inputs(const engines::EnginePaths& engines,
                                    const GenerationInputs& inputs, const InputRules& rules,
                                    process::RunContext& run);

}  // namespace torvane::pipeline
