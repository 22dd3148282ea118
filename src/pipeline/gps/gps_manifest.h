// Where the prepared pictures of a project were taken.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "media/photos/gps_fix.h"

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

}  // namespace torvane::pipeline
