// How far the GPS positions in the pictures have helped a run.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::pipeline {

// Scale and rotation first, then translation.
struct Similarity {
  std::array<std::array<double, 3>, 3> rotation{};
  double scale = 1;
  std::array<double, 3> translation{};

  bool operator==(const Similarity&) const = default;
  static const json::Type& json();
};

struct GpsCheckpoint {
  uint32_t version = 1;  // no other one is used again
  // "matching" and "complete": positions helped to match, and also to place the model. "absent":
  // there are none. "fallback": the run goes on without them.
  std::string status = "pending";
  std::string fingerprint;  // of the run that it belongs to
  std::optional<Similarity> transform;
  std::optional<std::string> output_identity;  // of the sparse model that was made
  std::optional<std::string> input_identity;
  std::optional<std::string> manifest_identity;
  bool reference_valid = false;
  bool database_recovery_visual_only = false;  // the working database was recovered in "fallback"

  bool operator==(const GpsCheckpoint&) const = default;
  static const json::Type& json();
};

struct GpsAssistance {
  std::vector<std::string> detected_source_ids;
  std::string status;  // as the checkpoint's

  bool operator==(const GpsAssistance&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
