// The pipeline configuration: by which numbers the quality tiers (tier_limits.h has those that
// never change) and trainer profiles differ. It is one JSON document, pipeline-optimization.json
// beside this file; a member has the name and the place that it has there.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/enumerations.h"
#include "base/result.h"
#include "json/json.h"
#include "presets/training_preset.h"

namespace torvane::presets {

struct SharedConfig {
  std::optional<std::string> comment;
  uint32_t brush_refine_every = 0;  // trainer steps between two refinements
  uint32_t minimum_frames = 0;      // that the plan of a video reaches where the video has them
  // Registered images / input images.
  double minimum_registration_ratio = 0;  // below it the result carries a warning
  double good_registration_ratio = 0;     // below it other first images are tried
  double bridge_trigger_ratio = 0;        // from it on no bridge frames are needed
  bool allow_two_view_tracks = false;     // of all tiers

  static const json::Type& json();
};

// What a database must hold before global bundle adjustment may go to the GPU.
struct CasparConfig {
  std::optional<std::string> comment;
  uint32_t minimum_keypoints = 0;
  uint32_t minimum_verified_matches = 0;

  static const json::Type& json();
};

// Graphics memory from which the tier high trains with highStandard and with highLarge.
struct HighVramConfig {
  std::optional<std::string> comment;
  uint32_t standard_minimum_mib = 0;
  uint32_t large_minimum_mib = 0;

  static const json::Type& json();
};

struct ManualQualityConfig {
  std::optional<std::string> comment;
  double frame_ratio = 0;
  uint32_t total_steps = 0;
  uint32_t max_resolution = 0;

  static const json::Type& json();
};

struct AutomaticQualityConfig {
  std::optional<std::string> comment;
  double initial_fps = 0;     // frames taken for each second of video
  double rescue_max_fps = 0;  // rate of the candidates among which they are
  uint32_t sfm_max_features = 0;
  bool allow_two_view_tracks = false;
  bool loop_detection = false;
  BrushTrainingProfile initial_brush_profile = BrushTrainingProfile::kLegacy;

  static const json::Type& json();
};

struct QualityConfig {
  std::optional<std::string> comment;
  ManualQualityConfig automatic_optimization_off;
  AutomaticQualityConfig automatic_optimization_on;

  static const json::Type& json();
};

struct QualitiesConfig {
  std::optional<std::string> comment;
  QualityConfig fast, balanced, high;

  const QualityConfig& operator[](Quality tier) const;
  static const json::Type& json();
};

struct BrushProfileConfig {
  std::optional<std::string> comment;
  uint32_t working_max_edge = 0;  // of frames taken from a video
  uint32_t sfm_max_image_size = 0;
  uint32_t max_resolution = 0;  // in training
  uint32_t total_steps = 0;
  std::optional<uint32_t> max_splats;
  std::optional<BrushDensificationPreset> densification;
  std::optional<BrushTrainingProfile> oom_fallback;  // after running out of graphics memory

  static const json::Type& json();
};

struct BrushProfilesConfig {
  std::optional<std::string> comment;
  BrushProfileConfig legacy, fast, balanced, high_low, high_standard, high_large, high_emergency;

  const BrushProfileConfig& operator[](BrushTrainingProfile profile) const;
  static const json::Type& json();
};

struct PanoramaBrushRecipe {
  uint32_t total_steps = 0;
  uint32_t max_splats = 0;
  uint32_t max_splats_without_optimization = 0;
  uint32_t refine_every = 0;
  std::optional<BrushDensificationPreset> densification;

  static const json::Type& json();
};

struct PanoramaTrainingConfig {
  uint32_t recipe_version = 0;
  PanoramaBrushRecipe fast, balanced, high;

  const PanoramaBrushRecipe& operator[](Quality tier) const;
  static const json::Type& json();
};

struct PipelineOptimizationConfig {
  std::optional<std::string> comment;
  uint32_t schema_version = 0;
  SharedConfig shared;
  CasparConfig caspar;
  HighVramConfig high_vram;
  QualitiesConfig qualities;
  BrushProfilesConfig brush_profiles;
  PanoramaTrainingConfig panorama_training;

  // The whole document as it was read; tasks and projects keep a copy of it.
  json::Value document;

  static const json::Type& json();
};

// Shared and never changed, so any thread may read it.
using PipelineConfig = std::shared_ptr<const PipelineOptimizationConfig>;

// Every value is within its range and fits the others, or the error's detail() says what is wrong.
// Unknown members are refused, so that a misspelt one can't pass unnoticed, or skipped.
Result<PipelineConfig> parse_pipeline_config(std::string_view text,
                                             json::Unknown unknown = json::Unknown::kRefuse);

}  // namespace torvane::presets
