// How new captures are added to a finished project: what the user chose, and what the run has made
// of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "engines/brush/execution.h"
#include "media/photos/panorama_records.h"
#include "pipeline/state/prepared_capture.h"

namespace torvane::pipeline {

// The user's judgement of the model that is added to.
enum class ModelCondition { kGood, kAppearance, kGeometry, kUnsure };
ENUM_NAMES(ModelCondition, "good", "appearance", "geometry", "unsure");

enum class ReconstructionMode { kIncremental, kFull };
ENUM_NAMES(ReconstructionMode, "incremental", "full");

enum class TrainingMode { kWarm, kCold };
ENUM_NAMES(TrainingMode, "warm", "cold");

struct ReshootOptions {
  ModelCondition condition = ModelCondition::kUnsure;
  std::optional<CameraRelation> camera_relation;
  bool allow_fallback = false;
  std::string source_identity;  // of the project that is added to
  std::string input_identity;   // of the new capture
  VideoProjection projection = VideoProjection::kAuto;
  ImageMatchingStrategy image_matching_strategy = ImageMatchingStrategy::kExhaustive;

  bool operator==(const ReshootOptions&) const = default;
  static const json::Type& json();
};

struct ReshootPlan {
  ReconstructionMode reconstruction = ReconstructionMode::kIncremental;
  TrainingMode training = TrainingMode::kWarm;

  bool operator==(const ReshootPlan&) const = default;
  static const json::Type& json();
};

struct ReshootRecipe {
  uint32_t version = 2;
  std::optional<uint32_t> normal_parameters_version;
  std::optional<CameraAssignment> camera_assignment;
  ReshootOptions options;
  ReshootPlan initial;
  ReshootPlan actual;    // another one than at first after a fallback
  std::string batch_id;  // names the new frames
  uint8_t reconstruction_fallbacks = 0;
  uint8_t training_fallbacks = 0;
  bool expanded_matching = false;
  std::vector<std::string> source_names;  // frames of the project that is added to
  std::vector<std::string> new_names;
  std::optional<engines::WarmStartParameters> warm_parameters;
  std::optional<std::string> init_sha256;
  std::optional<std::string> init_georeference;
  std::optional<std::string> stored_input_identity;
  std::vector<media::FrameOrigin> panorama_frames;

  bool operator==(const ReshootRecipe&) const = default;
  static const json::Type& json();
};

// Those of later versions aren't.
bool is_supported(const ReshootRecipe& recipe);

}  // namespace torvane::pipeline
