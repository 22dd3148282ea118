// One video or one folder of photos, as older pages ask about it. The others are in captures.h.
#pragma once

#include "commands/services.h"
#include "pipeline/estimates/captures_estimate.h"

namespace torvane::commands {

struct AnalyzeInput {
  Path path;
  static const json::Type& json();
};
Result<pipeline::InputAnalysis> analyze_input(Services& services, const AnalyzeInput& question);

struct ProbeAndPlan {
  Path path;
  Quality quality = Quality::kFast;
  std::optional<pipeline::InputAnalysis> input_analysis;  // an earlier answer, taken where it holds
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<pipeline::VideoAnalysis> video_analysis;  // an earlier one, taken where it holds
  static const json::Type& json();
};
struct ProbePlanResult {
  std::optional<media::ProjectionDetection> projection_detection;
  ProjectInputType input_type = ProjectInputType::kVideo;
  std::optional<engines::VideoInfo> video;
  std::optional<media::ImageSequenceInfo> image_sequence;
  media::FramePlan plan;
  pipeline::RuntimeEstimate estimate;
  static const json::Type& json();
};
Result<ProbePlanResult> probe_and_plan(Services& services, const ProbeAndPlan& question);

}  // namespace torvane::commands
