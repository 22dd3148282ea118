// Where a photo was taken, as its EXIF and XMP tell it.
#pragma once

#include <optional>
#include <vector>

#include "json/type.h"

namespace torvane::media {

struct GpsFix {
  double latitude = 0;  // degrees, north and east positive
  double longitude = 0;
  std::optional<double> altitude;  // metres above sea level
  double horizontal_std = 0;       // metres
  double vertical_std = 0;

  bool operator==(const GpsFix&) const = default;
  static const json::Type& json();
};

// Nothing when the photo has no position, an unreadable one, or two that differ.
std::optional<GpsFix> read_gps_metadata(const Path& path);

// Where these photos were taken. Looks at 16 of them at most, spread evenly.
std::vector<GpsFix> sample_gps_fixes(const std::vector<Path>& paths);
// Some of them have a position.
bool read_gps_metadata_parallel(const std::vector<Path>& paths);

// Some pictures of a folder have a position. Nothing when it can't be listed or leads elsewhere by
// the end; `expected` is where it led when the caller accepted it.
std::optional<bool> folder_has_gps(const Path& folder, const Path& expected);

}  // namespace torvane::media
