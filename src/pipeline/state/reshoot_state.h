// How far a run is that adds new captures to a finished project.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "pipeline/state/reshoot_recipe.h"

namespace torvane::pipeline {

// In the work folder: the unchangeable copy of what the run needs of the project that is added to.
inline constexpr const char* kReshootSnapshotFolder = "reshoot-snapshot-v3";

// The new frames have joined the old scene.
struct ConnectionProof {
  uint32_t version = 1;
  std::string source_identity;
  std::string reconstruction_identity;
  uint64_t old_registered = 0;
  uint64_t new_registered = 0;
  std::optional<std::string> candidate_sha256;  // of the model trained from them

  bool operator==(const ConnectionProof&) const = default;
  static const json::Type& json();
};

struct ReshootState {
  std::optional<ConnectionProof> connection_proof;
  std::optional<ReshootRecipe> recipe;
  // What is finished, in this order.
  bool source_snapshot_complete = false;
  bool supplemental_frames_complete = false;
  bool supplemental_features_complete = false;
  bool incremental_matching_complete = false;
  bool incremental_reconstruction_complete = false;
  uint64_t source_image_count = 0;
  uint64_t reshoot_frame_count = 0;
  uint64_t mask_count = 0;
  bool has_alpha = false;
  std::optional<uint32_t> colmap_input_version;
  uint64_t registered_reshoot_count = 0;
  std::optional<std::string> snapshot_v3_identity;
  bool snapshot_v3_ready = false;

  bool operator==(const ReshootState&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
