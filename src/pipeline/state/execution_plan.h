// How one generation runs: from what its reconstruction and its training begin, how pictures are
// matched, and what may be tried when that fails.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/enumerations.h"
#include "json/type.h"

namespace torvane::pipeline {

// A sparse model that is kept with the project.
struct SnapshotModel {
  Path relative_path;
  std::string sha256;
  std::string coordinate_frame_id;
  bool has_erp = false;  // made from 360-degree pictures
  // COLMAP's ids of what stays where it is while new pictures are registered.
  std::vector<uint32_t> fixed_images;
  std::vector<uint32_t> fixed_cameras;

  bool operator==(const SnapshotModel&) const = default;
  static const json::Type& json();
};

struct FullReconstruction {
  bool operator==(const FullReconstruction&) const = default;
  static const json::Type& json();
};

struct IncrementalReconstruction {
  SnapshotModel seed_model;

  bool operator==(const IncrementalReconstruction&) const = default;
  static const json::Type& json();
};

struct ImportedReconstruction {
  SnapshotModel model;

  bool operator==(const ImportedReconstruction&) const = default;
  static const json::Type& json();
};

struct ReconstructionPlan {
  std::variant<FullReconstruction, IncrementalReconstruction, ImportedReconstruction> value;

  bool operator==(const ReconstructionPlan&) const = default;
  static const json::Type& json();
};

struct SparsePointsSeed {
  bool operator==(const SparsePointsSeed&) const = default;
  static const json::Type& json();
};

// A splat model from which training goes on.
struct GaussianSnapshotSeed {
  Path relative_path;
  std::string sha256;
  std::string coordinate_frame_id;

  bool operator==(const GaussianSnapshotSeed&) const = default;
  static const json::Type& json();
};

struct TrainingSeed {
  std::variant<SparsePointsSeed, GaussianSnapshotSeed> value;

  bool operator==(const TrainingSeed&) const = default;
  static const json::Type& json();
};

// Whether frames may be added that join the sources.
struct BridgePolicy {
  bool enabled = false;
  bool new_video_sources_only = false;
  uint8_t max_joint_rounds = 0;

  bool operator==(const BridgePolicy&) const = default;
  static const json::Type& json();
};

struct SuccessPolicy {
  bool require_any_new_source = false;
  bool allow_partial_new_sources = false;

  bool operator==(const SuccessPolicy&) const = default;
  static const json::Type& json();
};

struct FallbackPolicy {
  bool allow_algorithm_fallback = false;
  uint8_t reconstruction_fallbacks_used = 0;
  uint8_t training_fallbacks_used = 0;

  bool operator==(const FallbackPolicy&) const = default;
  static const json::Type& json();
};

struct ExecutionPlan {
  uint32_t version = 1;
  bool source_has_erp = false;
  std::optional<SnapshotModel> source_model;
  ReconstructionPlan reconstruction;
  TrainingSeed training_seed;
  MatchPlan matching = MatchPlan::kNormal;
  BridgePolicy bridge;
  SuccessPolicy success;
  FallbackPolicy fallback;

  bool operator==(const ExecutionPlan&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
