// What was measured while a capture was planned and connected. The run goes by it when it decides
// on more frames, and the anonymous statistics are made from it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "media/frame_plan.h"
#include "process/hardware.h"

namespace torvane::pipeline {

struct PlannerInitialReconstructionMetrics {
  uint64_t input_images = 0;
  uint64_t registered_images = 0;
  uint64_t points3d = 0;
  process::ColmapBackend backend = process::ColmapBackend::kCpu;
  bool allow_two_view_tracks = false;

  bool operator==(const PlannerInitialReconstructionMetrics&) const = default;
  static const json::Type& json();
};

enum class PlannerBridgeStatus {
  kNotApplicable,
  kNotEvaluated,
  kNotNeeded,
  kNoBudget,
  kRunning,
  kCompleted,
  kFailedRolledBack,
};
ENUM_NAMES(PlannerBridgeStatus, "notApplicable", "notEvaluated", "notNeeded", "noBudget", "running",
           "completed", "failedRolledBack");

struct PlannerBridgeMetrics {
  PlannerBridgeStatus status = PlannerBridgeStatus::kNotApplicable;
  double trigger_ratio = 0;  // frames are added when a smaller share of the images registers
  uint64_t available_budget = 0;
  uint64_t requested_frames = 0;
  uint64_t added_frames = 0;
  uint64_t internal_bridge_count = 0;
  uint64_t edge_extension_count = 0;
  std::optional<uint64_t> duration_ms;
  uint64_t initial_input_images = 0;
  uint64_t initial_registered_images = 0;
  uint64_t initial_points3d = 0;
  uint64_t final_input_images = 0;
  uint64_t final_registered_images = 0;
  uint64_t final_points3d = 0;
  bool adopted = false;  // otherwise the first model was kept

  bool operator==(const PlannerBridgeMetrics&) const = default;
  static const json::Type& json();
};

// Members are absent until their step has been done.
struct CollectionTelemetry {
  std::optional<process::GpuVendorClass> gpu_vendor;
  std::optional<std::string> source_id;
  std::optional<std::string> source_identity;
  std::optional<media::PlannerFramePlanMetrics> frame_plan;
  std::optional<PlannerInitialReconstructionMetrics> initial_reconstruction;
  std::optional<PlannerBridgeMetrics> bridge;

  bool operator==(const CollectionTelemetry&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
