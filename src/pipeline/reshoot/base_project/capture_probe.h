// What the user is shown of a capture before it is added to a finished project.
#pragma once

#include "pipeline/estimates/captures_estimate.h"
#include "pipeline/reshoot/base_project/confirmation.h"

namespace torvane::pipeline {

struct ReshootInputProbe {
  std::optional<engines::VideoInfo> video;
  media::ProjectionDetection projection_detection;
  std::string source_identity;  // of the capture
  ReshootInputType input_type = ReshootInputType::kVideo;
  std::optional<uint64_t> image_count;
  std::optional<double> duration;  // of a video, in seconds
  uint32_t prepared_width = 0, prepared_height = 0;
  uint64_t estimated_frames = 0;
  bool has_alpha = false;
  uint64_t mask_count = 0;
  bool compatible = false;
  std::optional<std::string> incompatibility_reason;
  RuntimeEstimate estimate;
  std::optional<media::ImageSequenceInfo> image_sequence;

  static const json::Type& json();
};

struct ReshootProbeRequest {
  Uuid base_project_id;
  Path path;
  ReshootInputType input_type = ReshootInputType::kVideo;
  Quality quality = Quality::kBalanced;
  presets::GenerationPolicy policy;
  process::TrainerGpuDevice card;  // that will train

  CaptureFiles capture() const {
    if (input_type == ReshootInputType::kImages) return {ImageFolder{path}};
    return {VideoFile{path}};
  }
};

// A capture that doesn't fit the project is an answer, not a failure.
Result<ReshootInputProbe> analyze_reshoot_materials(const engines::EnginePaths& engines,
                                                    const ReshootProbeRequest& request,
                                                    process::RunContext& run);

}  // namespace torvane::pipeline
