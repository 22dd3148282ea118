// How long finished generations took on this machine, for estimates of new ones.
#pragma once

#include "base/enumerations.h"
#include "base/result.h"
#include "engines/video_info.h"
#include "pipeline/inputs/generation_inputs.h"
#include "presets/time_baseline.h"

namespace torvane::pipeline {

struct FinishedRun {
  bool from_images = false;
  Quality quality = Quality::kFast;
  uint64_t frame_count = 0;
  presets::CaptureWork work;
  uint64_t duration_ms = 0;
  uint32_t working_width = 0;
  std::optional<BrushTrainingProfile> profile;
  std::optional<uint32_t> calibration_key;  // only runs under the same planner compare
  std::string device;                       // that trained
};

// How the pictures of one capture among several are compared with each other.
presets::MatchedCapture matched_capture(const CaptureInput& capture, uint64_t pictures,
                                        Quality quality);

uint64_t count_video_pixels(const engines::VideoInfo& video);

// Without imports and reshoots: they reuse work. Projects that can't be read are passed over.
Result<std::vector<FinishedRun>> collect_runtime_history();

}  // namespace torvane::pipeline
