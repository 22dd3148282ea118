// Where the prepared pictures of a project were taken: work/gps/manifest.json. The project's state
// keeps identities of it, so that a later run knows what an earlier one was placed by.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "pipeline/inputs/capture_record.h"
#include "pipeline/state/gps_checkpoint.h"

namespace torvane::pipeline {

struct GpsRecord {
  std::string name;  // of the prepared picture
  media::GpsFix fix;
  Path source;  // the file that tells the position
  std::string source_identity;

  static const json::Type& json();
};

struct GpsManifest {
  uint32_t version = 1;
  std::vector<GpsRecord> records;
  std::optional<media::GpsFix> origin;  // of the local coordinates

  static const json::Type& json();
};

Path gps_manifest_path(const Path& work_dir);
// The sparse model that was placed by them.
Path gps_model_path(const Path& colmap_dir);

// Of the positions alone.
Result<std::string> gps_records_fingerprint(const std::vector<GpsRecord>& records);
Result<std::string> gps_manifest_identity(const GpsManifest& manifest);
// Of a file by its path, size and time.
Result<std::string> gps_source_identity(const Path& path);
std::string gps_source_identity(const CapturedFile& photo);
// Of all that a model is placed by: the model as it was before, and the origin that was given.
Result<std::string> gps_input_identity(const std::string& model_hash,
                                       const std::optional<media::GpsFix>& origin);

// The checkpoint was made with this very manifest.
Result<bool> belongs_to(const GpsManifest& manifest, const GpsCheckpoint& checkpoint);

}  // namespace torvane::pipeline
