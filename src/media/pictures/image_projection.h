// What a picture's header says about it as an input: its size, transparency, orientation, and
// whether it is a full 360° x 180° panorama.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "base/cancel_token.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

struct ImageProjectionInfo {
  Path path;
  // What the file holds. COLMAP ignores the orientation, so its images, masks and every comparison
  // of sizes use this one.
  PictureSize stored_size;
  // EXIF's, 1 to 8.
  uint8_t exif_orientation = 1;
  bool has_alpha = false;
  bool has_inks = false;  // of printers, in place of colours
  // The metadata proves a complete, stitched, monoscopic 2:1 panorama.
  bool gpano_full_erp = false;
  // The metadata describes a panorama of a kind that the system can't use.
  bool unsupported_panorama_metadata = false;

  // What a viewer shows.
  PictureSize display_size() const { return turned(stored_size, exif_orientation); }
};

// JPEG and PNG by content; anything else fails as unsupported_panorama_folder_error().
Result<ImageProjectionInfo> read_image_projection_info(const Path& path);

// How many have been read, of how many: told at the start and for each per cent, by one thread at a
// time.
using HeaderProgress = std::function<void(uint64_t done, uint64_t total)>;

// Reads many headers on a few threads, in their order. The first failure in that order is returned
// and names the picture.
Result<std::vector<ImageProjectionInfo>> scan_image_headers_parallel(
    const std::vector<Path>& paths, const CancelToken& cancel = {},
    const HeaderProgress& progress = {});

using PanoramaProperties = std::map<std::string, std::string>;
bool has_unsupported_panorama_properties(const PanoramaProperties& properties);

}  // namespace torvane::media
