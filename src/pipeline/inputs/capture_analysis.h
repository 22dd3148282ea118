// What was found in captures before they are used: shown to the user and to agents, who choose by
// it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engines/engine_paths.h"
#include "engines/video_info.h"
#include "media/frame_plan.h"
#include "media/image_sequence_info.h"
#include "media/projection_detection.h"
#include "pipeline/inputs/generation_inputs.h"
#include "process/run_context.h"

namespace torvane::pipeline {

// A single video or folder of photos. The pages keep it and hand it back for planning.
struct InputAnalysis {
  ProjectInputType input_type = ProjectInputType::kVideo;
  std::optional<engines::VideoInfo> video;
  std::optional<media::ImageSequenceInfo> image_sequence;
  std::optional<media::ProjectionDetection> projection_detection;

  static const json::Type& json();
};

// What was found of a video alone, as pages hand it back.
struct VideoAnalysis {
  engines::VideoInfo video;
  // With the identity of the file; without it nobody can tell whether the video is still the same.
  std::optional<media::ProjectionDetection> projection_detection;

  static const json::Type& json();
};

// One of several captures.
struct CaptureAnalysis {
  std::string id;                              // as the request names it
  std::string identity;                        // of the files
  std::optional<std::string> legacy_identity;  // in its older form
  std::optional<engines::VideoInfo> video;
  std::optional<media::ImageSequenceInfo> image_sequence;
  std::vector<std::array<uint32_t, 2>> dimensions;  // width and height, each size once
  media::ProjectionDetection projection_detection;
  std::optional<media::FramePlan> plan;
  std::optional<media::FrameSamplingRange> frame_sampling_range;
  std::vector<std::string> warnings;  // what of it is missing
  std::vector<Path> beside;           // other captures in its folder, which are no part of it

  static const json::Type& json();
};

// What is found in files is remembered while they stay the same. One analysis runs at a time. All
// of these fail when the files change meanwhile.

// Looks at a video or a folder of photos; the projection holds the identity of its files.
Result<InputAnalysis> analyze_capture_files(const engines::EnginePaths& engines, const Path& path,
                                            process::RunContext& run);
// Looks at them only where the earlier answer no longer holds.
Result<InputAnalysis> reuse_or_analyze_capture(const engines::EnginePaths& engines,
                                               const std::optional<InputAnalysis>& earlier,
                                               const Path& path, process::RunContext& run);

// What a caller was told of a video counts as found, as long as the file is the same.
Result<> recall_video(const std::optional<VideoAnalysis>& known, const Path& video);

// One capture of a request, and the plan for its frames where it is a video. Fails when it can't be
// used: fewer than two pictures, panoramas among ordinary ones or in a form that the system doesn't
// know, and frames to remove that the policy doesn't allow. No policy means the tier's own plan.
Result<CaptureAnalysis> analyze_capture(const engines::EnginePaths& engines,
                                        const CaptureInput& capture, Quality quality,
                                        const std::optional<presets::GenerationPolicy>& policy,
                                        process::RunContext& run);

// What the user should know before a model is made of all these: what is missing in them, and what
// lies beside them and was not chosen.
std::vector<std::string> capture_warnings(const std::vector<CaptureInput>& captures,
                                          const std::vector<CaptureAnalysis>& analyses);

}  // namespace torvane::pipeline
