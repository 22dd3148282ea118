// Everything that a JPEG or PNG tells before its pixels: the size, transparency and the blocks of
// EXIF and XMP. The pixels are never read.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::media {

struct PictureSize {
  uint32_t width = 0;
  uint32_t height = 0;
  bool operator==(const PictureSize&) const = default;
};
// A picture's size as a viewer shows it; the orientation is EXIF's, 1 to 8.
inline PictureSize turned(PictureSize stored, uint8_t orientation) {
  if (orientation < 5) return stored;
  return {.width = stored.height, .height = stored.width};
}

// Such a picture is stored as in a mirror.
inline bool is_mirrored(uint8_t orientation) {
  return orientation == 2 || orientation == 4 || orientation == 5 || orientation == 7;
}

struct MetadataBlock {
  enum class Kind {
    kExif,    // beginning with the byte order
    kXmp,     // one packet
    kUnread,  // something is there, but too large, damaged or spread over several segments
  };
  Kind kind = Kind::kUnread;
  std::string bytes;
  // The checksum of a PNG's chunk holds.
  bool intact = true;
};

struct PictureHeader {
  PictureSize size;  // as stored; 0 when it was not found
  bool has_alpha = false;
  bool has_inks = false;                // cyan, magenta, yellow and black in place of colours
  std::vector<MetadataBlock> metadata;  // at most 64 KiB, in the file's order
  // The walk reached the picture's data (JPEG) or the end (PNG).
  bool complete = false;
  // What ended the walk early. All else holds what was found up to there.
  std::optional<Error> failure;
};

PictureHeader read_picture_header(const Path& path);

}  // namespace torvane::media
