// What is remembered of prepared 360-degree pictures.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::media {

// One prepared panorama, from a frame of a video or from a photo.
struct FrameOrigin {
  std::string prepared_name;  // as COLMAP's model knows it
  std::string batch_id;
  std::string source_name;
  std::string source_sha256;
  std::optional<uint8_t> orientation;  // of a photo
  uint64_t source_index = 0;           // in the video or the set of photos
  // Of a video's frame only.
  std::optional<double> timestamp_seconds;
  std::optional<int64_t> pts;

  bool operator==(const FrameOrigin&) const = default;
  static const json::Type& json();
};

// The user's own file, to notice when it has changed.
struct OriginalImageIdentity {
  Path path;
  uint64_t size = 0;
  std::string modified_nanos;  // since 1970

  bool operator==(const OriginalImageIdentity&) const = default;
  static const json::Type& json();
};

// The photo that a prepared panorama was made from.
struct ImageSourceMapping {
  uint64_t source_image_index = 0;
  std::string source_name;
  std::string source_sha256;
  uint8_t orientation = 0;
  std::string prepared_name;
  std::optional<OriginalImageIdentity> original;

  bool operator==(const ImageSourceMapping&) const = default;
  static const json::Type& json();
};

// The sizes that a source's panoramas were prepared in. Another plan, or another source, makes the
// prepared pictures useless.
struct FrameSizePlan {
  uint32_t version = 1;
  std::string source_sha256;
  uint32_t sfm_width = 0;
  uint32_t sfm_height = 0;
  uint32_t face_size = 0;  // edge of a cube face
  double field_of_view_degrees = 0;
  std::optional<std::vector<ImageSourceMapping>> image_sources;  // absent for a video

  bool operator==(const FrameSizePlan&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::media
