// A full 360° x 180° panorama as six flat pictures, the sides of a cube around the place where it
// was taken: what trainers can work with, who know ordinary lenses only.
#pragma once

#include <array>
#include <string_view>

#include "base/cancel_token.h"
#include "media/pictures/picture.h"

namespace torvane::media {

// More than a right angle, so that neighbouring faces overlap.
inline constexpr double kFaceFieldOfView = 92;

// In pixels, for faces with edges of this many.
double face_focal_length(uint32_t face_size);

// Cameras look along z, with x to the right and y down. The panorama's centre is straight ahead.
struct CubeFace {
  std::string_view name;
  std::array<double, 4> rotation;  // from the panorama's camera to the face's: w, x, y, z
  // To the right, for those that look at the horizon; the others look straight up or down.
  int quarter_turns;
  bool is_level;
};

// In the order in which they are numbered.
extern const std::array<CubeFace, 6> kCubeFaces;

// Knows where in a panorama each pixel of its faces lies, for all panoramas of one size.
class CubeFaceRenderer {
 public:
  // The panorama is at most kPictureMemoryLimit large as RGBA, and twice as wide as high.
  CubeFaceRenderer(PictureSize panorama, uint32_t face_size);

  // Both pictures are RGBA with 8 bits. A cancel is heard at every row.
  Result<Picture> render(const Picture& panorama, const CubeFace& face,
                         const CancelToken& cancel = {}) const;

 private:
  // A place in the panorama, in pixels times 2^18: widths below 2^14 leave room for it.
  struct Place {
    uint32_t x, y;
  };

  PictureSize panorama_;
  uint32_t face_size_;
  // Of the faces "front" and "up", row after row. All others are these, turned or mirrored.
  std::vector<Place> front_, up_;
};

}  // namespace torvane::media
