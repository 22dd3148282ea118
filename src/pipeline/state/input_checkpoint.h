// The inputs of a generation and what the run has settled about them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "media/photos/focal_records.h"
#include "pipeline/inputs/capture_record.h"
#include "pipeline/state/collection_telemetry.h"
#include "pipeline/state/execution_plan.h"
#include "pipeline/state/gps_checkpoint.h"
#include "pipeline/state/prepared_capture.h"

namespace torvane::pipeline {

struct InputCheckpoint {
  uint32_t version = 1;
  std::optional<uint32_t> camera_grouping_policy_version;
  std::optional<uint32_t> ordinary_image_preparation_version;
  GenerationInputs request;
  std::vector<CaptureRecord> captures;  // as they were taken in; they outlive all work
  std::optional<ExecutionPlan> execution_plan;
  std::vector<PreparedCapture> sources;
  std::vector<PreparedCapture> recovery_sources;
  bool prepared = false;
  bool bridge_used = false;
  std::optional<CollectionTelemetry> telemetry;
  bool expanded_matching = false;
  bool imported_reconstruction = false;
  bool reshoot_eligible = false;
  std::vector<std::string> unused;
  std::vector<CaptureAdoption> source_adoption;
  std::optional<GpsAssistance> gps_assistance;
  std::optional<std::string> reference_image;
  std::optional<uint32_t> init_sh_degree;
  // Absent and empty are different things here.
  std::optional<std::vector<media::FocalRecord>> temporary_png_focal_records;
  std::optional<std::vector<media::FocalRecord>> temporary_png_focal_pending_records;

  static const json::Type& json();
};

}  // namespace torvane::pipeline
