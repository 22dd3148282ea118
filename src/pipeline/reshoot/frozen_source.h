// What a run that adds captures to a finished project took from that project. It is kept unchanged
// for the whole run, whatever becomes of the project meanwhile.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "base/result.h"
#include "json/value.h"
#include "media/photos/panorama_records.h"
#include "pipeline/state/gps_checkpoint.h"
#include "presets/generation_policy.h"
#include "reconstruction/splats/transform.h"

namespace torvane::pipeline {

// The pictures that came from one capture.
struct FrozenBaseCapture {
  std::string id;
  std::string identity;
  std::vector<std::string> names;
  VideoProjection projection = VideoProjection::kAuto;
  std::vector<uint32_t> camera_ids;
  std::vector<media::FrameOrigin> panorama_records;
  bool video = false;
  std::optional<uint32_t> ordinary_image_preparation_version;
  bool true_colours = false;  // as in PreparedCapture

  bool operator==(const FrozenBaseCapture&) const = default;
  static const json::Type& json();
};

struct FrozenBaseContext {
  std::string source_identity;
  std::vector<std::string> names;
  std::vector<media::FrameOrigin> panorama_records;
  std::vector<FrozenBaseCapture> source_batches;
  bool reshoot_eligible = false;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<json::Value> configuration;
  std::optional<GpsCheckpoint> gps;
  reconstruction::GaussianTransform transform;

  bool operator==(const FrozenBaseContext&) const = default;
  static const json::Type& json();
};

// Pictures and captures of a source project don't belong together as its records say.
std::unexpected<Error> snapshot_mapping_error();

}  // namespace torvane::pipeline
