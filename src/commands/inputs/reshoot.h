// Captures that are to be added to a finished model: does it take any, and does this one fit?
#pragma once

#include "commands/services.h"
#include "pipeline/reshoot/base_project/capture_probe.h"

namespace torvane::commands {

struct InspectReshootSource {
  std::string project_id;
  std::optional<uint32_t> recipe_version;  // 2 asks for today's way, others for the first one
  static const json::Type& json();
};
// A project that takes none is an answer, with the reason; an unknown one isn't.
Result<pipeline::BaseProjectInspection> inspect_reshoot_source(
    Services& services, const InspectReshootSource& question);

struct ProbeReshootInput {
  std::string project_id;
  Path path;
  ReshootInputType input_type = ReshootInputType::kVideo;
  std::optional<uint32_t> recipe_version;
  std::optional<Quality> quality;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<pipeline::VideoAnalysis> video_analysis;  // an earlier one, taken where it holds
  static const json::Type& json();
};
Result<pipeline::ReshootInputProbe> probe_reshoot_input(Services& services,
                                                        const ProbeReshootInput& question);

}  // namespace torvane::commands
