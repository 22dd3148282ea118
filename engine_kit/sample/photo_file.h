#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/result.h"
#include "scene.h"

namespace sample {

struct GpsFix {
  double latitude = 0, longitude = 0;  // degrees
  double altitude = 0, error = 0;      // metres
};

// Writes a JPEG file with what such a camera notes in it. The time reads "2026:05:17 10:30:00".
torvane::Result<> write_photo(const torvane::Path& file, const std::vector<uint8_t>& pixels,
                              const Camera& camera, const std::string& time,
                              const std::optional<GpsFix>& gps);

}  // namespace sample
