// How far the GPS positions in the pictures have helped a run.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "reconstruction/colmap/similarity.h"

namespace torvane::pipeline {

struct GpsCheckpoint {
  uint32_t version = 1;  // no other one is used again
  // "matching" and "complete": positions helped to match, and also to place the model. "absent":
  // there are none. "fallback": the run goes on without them.
  std::string status = "pending";
  std::string fingerprint;                              // of the run that it belongs to
  std::optional<reconstruction::Similarity> transform;  // by which the mapper's model was placed
  std::optional<std::string> output_identity;           // of the sparse model that was made
  std::optional<std::string> input_identity;
  std::optional<std::string> manifest_identity;
  bool has_true_scale = false;
  bool database_recovery_visual_only = false;  // the working database was recovered in "fallback"

  bool operator==(const GpsCheckpoint&) const = default;
  static const json::Type& json();
};

// Positions have placed the sparse model: the project's model is the placed one.
bool gps_checkpoint_usable(const std::optional<GpsCheckpoint>& checkpoint);
// The move by which they have; nothing where they only helped to match.
std::optional<reconstruction::Similarity> gps_placement(
    const std::optional<GpsCheckpoint>& checkpoint);

struct GpsAssistance {
  std::vector<std::string> detected_source_ids;
  std::string status;  // as the checkpoint's

  bool operator==(const GpsAssistance&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
