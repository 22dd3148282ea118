// How the trainer is run for a project, and what became of each run.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "activity/event.h"
#include "base/enumerations.h"
#include "presets/splat_budget.h"
#include "presets/training_preset.h"
#include "process/hardware.h"

namespace torvane::engines {

struct BrushExecutionOptions {
  uint32_t version = 1;  // no other one can be run
  AlphaInterpretation alpha = AlphaInterpretation::kRuntimeDefault;

  bool operator==(const BrushExecutionOptions&) const = default;
  static const json::Type& json();
};

// The trainer's settings where it goes on from a finished model.
struct WarmStartParameters {
  uint32_t growth_start = 0;
  uint32_t sh_degree = 0;
  double lr_mean = 0;
  double lr_mean_end = 0;
  double lr_coeffs_dc = 0;
  double lr_opac = 0;
  double lr_scale = 0;
  double lr_rotation = 0;
  float mean_noise_weight = 0;

  bool operator==(const WarmStartParameters&) const = default;
  static const json::Type& json();
};

// One process of the trainer. What it reported of itself comes from its log.
struct BrushExecutionSnapshot {
  std::optional<activity::PipelineOperation> operation;
  uint32_t process_id = 0;
  Time started_at;
  std::optional<Time> ended_at;
  std::optional<int32_t> exit_code;
  std::optional<std::string> backend;
  std::optional<process::BrushDeviceSnapshot> device;
  std::map<std::string, std::string> config;
  std::optional<presets::ResolvedBrushTrainingPreset> configuration;  // what it was told
  bool device_ambiguous = false;

  bool operator==(const BrushExecutionSnapshot&) const = default;
  static const json::Type& json();
};

// How far a project's training is, and for which data.
struct BrushTrainingCheckpoint {
  std::optional<BrushExecutionOptions> execution_options;
  // The identities that older projects were trained under.
  std::optional<std::string> legacy_dataset_identity;
  std::optional<std::string> legacy_initialization_sha256;
  std::optional<std::string> dataset_identity;
  std::optional<presets::FineSplatBudget> fine_splat_budget;
  std::optional<presets::ResolvedBrushTrainingPreset> initial_resolved;
  std::optional<presets::ResolvedBrushTrainingPreset> resolved;
  // A training that ran out of graphics memory is tried once more with fewer splats.
  bool oom_retry_used = false;
  bool oom_retry_started = false;
  std::optional<uint64_t> oom_retry_source_count;  // splats of the training that failed
  // How many splats the memory had room for, where that was fewer than `resolved` allows.
  std::optional<uint32_t> splats_in_memory;

  bool operator==(const BrushTrainingCheckpoint&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::engines
