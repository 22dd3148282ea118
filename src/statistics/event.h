// What the statistics tell: counts, sizes, times and words from closed lists, never a name, a path
// or a text that somebody wrote.
#pragma once

#include "json/record.h"
#include "pipeline/state/collection_telemetry.h"

namespace torvane::statistics {

enum class EventKind {
  kDailyActive,
  kGenerationStarted,
  kGenerationCompleted,
  kGenerationFailed,
  kStageCompleted,
  kPlannerEvaluation,
};
ENUM_NAMES(EventKind, "daily_active", "generation_started", "generation_completed",
           "generation_failed", "pipeline_stage_completed", "planner_evaluation");

enum class Stage {
  kProbingVideo,
  kExtractingFrames,
  kExtractingFeatures,
  kMatching,
  kReconstructing,
  kValidatingReconstruction,
  kTrainingSplats,
  kExporting,
  kUnknown,
};
ENUM_NAMES(Stage, "probing_video", "extracting_frames", "extracting_features", "matching",
           "reconstructing", "validating_reconstruction", "training_splats", "exporting",
           "unknown");

enum class FailureKind {
  kEngineUnavailable,
  kInvalidInput,
  kFfprobeFailed,
  kFfmpegFailed,
  kColmapFeatureFailed,
  kColmapMatchingFailed,
  kColmapMapperFailed,
  kLowRegisteredImages,
  kBrushFailed,
  kBrushOutOfMemory,
  kBrushDeviceLost,
  kDiskSpaceLow,
  kIoFailed,
  kUnknown,
};
ENUM_NAMES(FailureKind, "engine_unavailable", "invalid_input", "ffprobe_failed", "ffmpeg_failed",
           "colmap_feature_failed", "colmap_matching_failed", "colmap_mapper_failed",
           "low_registered_images", "brush_failed", "brush_out_of_memory", "brush_device_lost",
           "disk_space_low", "io_failed", "unknown");

enum class FrameCount { k100, k300, k500, k1000, k2000, kMore };
ENUM_NAMES(FrameCount, "0-100", "101-300", "301-500", "501-1000", "1001-2000", "2000+");
FrameCount frame_count_class(uint64_t frames);

enum class InputDuration { k10s, k30s, k60s, k2m, k5m, kMore };
ENUM_NAMES(InputDuration, "0-10s", "10-30s", "30-60s", "1-2m", "2-5m", "5m+");
InputDuration input_duration_class(double seconds);

enum class RunKind { kNew, kResume };
ENUM_NAMES(RunKind, "new", "resume");
enum class RunOutcome { kCompleted, kFailed };
ENUM_NAMES(RunOutcome, "completed", "failed");

// The records below are what the kinds of events tell; kDailyActive has nothing to tell.

struct GenerationStarted {
  static constexpr EventKind kKind = EventKind::kGenerationStarted;
  Quality quality_preset = Quality::kFast;
  ProjectInputType input_type = ProjectInputType::kVideo;
  static const json::Type& json();
};

struct GenerationCompleted {
  static constexpr EventKind kKind = EventKind::kGenerationCompleted;
  Quality quality_preset = Quality::kFast;
  uint64_t duration_ms = 0;
  FrameCount frame_count = FrameCount::kMore;
  std::optional<InputDuration> input_duration;  // of videos
  static const json::Type& json();
};

struct GenerationFailed {
  static constexpr EventKind kKind = EventKind::kGenerationFailed;
  std::optional<Stage> stage;
  FailureKind error_code = FailureKind::kUnknown;
  static const json::Type& json();
};

struct StageCompleted {
  static constexpr EventKind kKind = EventKind::kStageCompleted;
  Stage stage = Stage::kUnknown;
  uint64_t duration_ms = 0;
  static const json::Type& json();
};

struct TrainerRunMetrics {
  std::optional<BrushTrainingProfile> initial_profile, final_profile;
  std::optional<uint64_t> detected_total_memory_mb;
  std::optional<uint32_t> max_resolution;
  std::optional<uint64_t> total_steps;
  std::optional<float> growth_grad_threshold, growth_select_fraction;
  std::optional<uint32_t> growth_stop_iter, refine_every, max_splats;
  bool oom_retry_used = false;
  static const json::Type& json();
};

struct FinalResultMetrics {
  uint64_t input_images = 0, registered_images = 0, points3d = 0, splat_count = 0;
  uint64_t ply_size_bytes = 0;
  static const json::Type& json();
};

// In milliseconds; a stage that was not timed has none.
struct StageDurations {
  std::optional<uint64_t> probing_video, extracting_frames, extracting_features, matching,
      reconstructing, validating_reconstruction, training_splats, exporting;
  static const json::Type& json();
};

// How well the planner's choices have worked.
struct PlannerEvaluation {
  static constexpr EventKind kKind = EventKind::kPlannerEvaluation;
  uint32_t planner_schema_version = 1;
  Uuid run_id;
  RunKind run_kind = RunKind::kNew;
  RunOutcome outcome = RunOutcome::kCompleted;
  bool planner_enabled = false;
  std::optional<std::string> planner_version;
  Quality quality_preset = Quality::kFast;
  ProjectInputType input_type = ProjectInputType::kVideo;
  uint64_t total_duration_ms = 0;
  std::optional<Stage> failure_stage;
  std::optional<FailureKind> error_code;
  std::optional<process::GpuVendorClass> gpu_vendor;
  std::optional<media::PlannerFramePlanMetrics> frame_plan;
  std::optional<pipeline::PlannerInitialReconstructionMetrics> initial_reconstruction;
  std::optional<pipeline::PlannerBridgeMetrics> bridge;
  std::optional<TrainerRunMetrics> brush;
  std::optional<FinalResultMetrics> final_result;
  StageDurations stage_durations;
  static const json::Type& json();
};

struct Event {
  Uuid install_id;  // made by chance, and nothing but that
  EventKind event = EventKind::kDailyActive;
  Time timestamp;
  std::string app_version, os, arch;
  json::Value properties = json::Object();
  static const json::Type& json();
};
Event build_event(const Uuid& install_id, EventKind kind, json::Value properties);

// The last look at an event: none of its members has a name that private things have.
bool is_anonymous(const json::Value& event);

}  // namespace torvane::statistics
