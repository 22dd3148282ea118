// What the user asked for, taken from the program's arguments.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/enumerations.h"
#include "base/paths.h"
#include "base/result.h"
#include "base/uuid.h"
#include "pipeline/state/reshoot_recipe.h"
#include "presets/generation_policy.h"

namespace torvane::merivon {

struct PolicyArgs {
  bool auto_retry = true;
  std::optional<double> frame_sampling_ratio;
  std::optional<double> frame_sampling_fps;
};

struct Health {};

struct Probe {
  Path input;
};

struct Plan {
  PolicyArgs policy;
  Path input;
  Quality quality = Quality::kBalanced;
};

struct Extract {
  PolicyArgs policy;
  Path input;
  Path output;
  Quality quality = Quality::kBalanced;
};

struct Generate {
  PolicyArgs policy;
  std::vector<Path> input;
  std::optional<Path> input_manifest;
  std::optional<Path> colmap_model;
  std::optional<Path> images;
  std::optional<Path> database;
  std::optional<ImageMatchingStrategy> image_order;
  bool accept_small_image_warning = false;
  std::optional<Uuid> base_project;
  std::optional<pipeline::ModelCondition> model_condition;
  std::optional<CameraRelation> camera_relation;
  bool inspect = false;
  std::optional<Path> projects_root;
  std::optional<std::string> gpu;
  Quality quality = Quality::kBalanced;
  VideoProjection video_projection = VideoProjection::kAuto;
};

using CliCommand = std::variant<Health, Probe, Plan, Extract, Generate>;

struct Cli {
  std::optional<Path> engine_dir;
  CliCommand command;
};

// Help, the version and usage errors end the program here, with status 0 and 2.
Cli parse_command_line(int count, const char* const* arguments);

// Refuses values out of range with "Invalid generation policy".
Result<presets::GenerationPolicy> policy_from_args(const PolicyArgs& args);

}  // namespace torvane::merivon
