// How long a generation will take: a baseline by its size, corrected by how long like ones took on
// this machine.
#pragma once

#include "pipeline/estimates/runtime_history.h"
#include "presets/time_baseline.h"

namespace torvane::pipeline {

struct PlannedRun {
  bool from_images = false;
  Quality quality = Quality::kFast;
  std::optional<uint64_t> video_frames;  // where all pictures come from one video
  uint64_t frame_count = 0;              // that will be worked on
  presets::CaptureWork work;
  uint32_t working_width = 0;
  std::optional<presets::ResolvedBrushTrainingPreset> preset;
  std::optional<uint32_t> calibration_key;
  std::optional<presets::ProcessorWork> processor;  // the history must be of such runs, too
};

enum class EstimateConfidence { kLow, kMedium, kHigh };
ENUM_NAMES(EstimateConfidence, "low", "medium", "high");

struct RuntimeEstimate {
  uint64_t estimated_ms = 0;
  uint64_t lower_bound_ms = 0;
  uint64_t upper_bound_ms = 0;
  EstimateConfidence confidence = EstimateConfidence::kLow;
  uint64_t sample_count = 0;
  std::string basis;         // what it rests on, for the user
  std::string warning;       // what the user should know before the start
  presets::StepTimes steps;  // of the whole run; for the forecast while it runs

  static const json::Type& json();
};

RuntimeEstimate estimate_generation_time(const PlannedRun& run,
                                         const std::vector<FinishedRun>& history);

}  // namespace torvane::pipeline
