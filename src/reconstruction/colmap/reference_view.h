// What a viewer shows from the place of one of the training photos, held as the photographer held
// the camera. photographed.h tells with which of them the window begins.
#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/paths.h"
#include "json/type.h"
#include "reconstruction/colmap/sparse_model.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

struct ReferenceView {
  std::string image_name;
  // In the model's coordinates.
  Point position = {};
  Point forward = {}, up = {};  // of length 1
  double fov = 0;               // vertical, in degrees
  // The principal point's distance from the centre, in heights of the photo.
  std::array<double, 2> projection_offset = {};
  double projection_scale_x = 1;  // horizontal focal length by vertical focal length

  bool operator==(const ReferenceView&) const = default;
  static const json::Type& json();
};

// From the top of the picture that a viewer shows to its bottom, in the stored one. The orientation
// is EXIF's.
std::array<double, 2> way_down(uint8_t orientation);

// COLMAP knows pictures as they are stored. The view is that of the picture as it is shown. Nothing
// for lenses that no ordinary view is like.
std::optional<ReferenceView> view_from(const ColmapImage& image, const ColmapCameraRecord& camera,
                                       uint8_t orientation);

// The photo is the one that the project names as its reference, else the first by name. Never an
// error: without a view there is a reason, "imported" for projects made from a finished model and
// "unavailable" for all others.
std::expected<ReferenceView, std::string_view> compute_reference_view(const Path& project,
                                                                      bool imported);

}  // namespace torvane::reconstruction
