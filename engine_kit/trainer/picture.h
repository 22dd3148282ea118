// The photos, as the trainer compares with them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/result.h"
#include "pixels.h"
#include "trainer/camera.h"

namespace trainer {

using kit::Pixels;
using torvane::Path;
using torvane::Result;

// How a real lens bends what a pinhole camera would see.
struct Lens {
  int width = 0, height = 0;
  double fx = 0, fy = 0, cx = 0, cy = 0;
  std::array<double, 6> radial{};  // the last three divide
  std::array<double, 2> tangential{};

  // Where in the photo the direction x, y, 1 is seen; false where it isn't.
  bool find(double x, double y, double& pixel_x, double& pixel_y) const;
};

enum class Alpha {
  kMasked,       // pixels without alpha are not looked at
  kTransparent,  // the model has to be transparent there too
};

struct Picture {
  enum Plane { kRed, kGreen, kBlue, kAlpha, kWeight };
  int width = 0, height = 0;
  // Colours are multiplied by alpha. Alpha and weight are empty where they are 255 throughout.
  std::array<std::vector<uint8_t>, 5> planes;

  const uint8_t* row(Plane plane, int y) const {
    return planes[plane].empty() ? nullptr : planes[plane].data() + size_t(y) * size_t(width);
  }
  size_t bytes() const;
};

// What the camera, which has the lens's direction and centre, would have taken. The mask, if any,
// has the photo's shape; its black pixels are not looked at.
Picture straighten(Pixels photo, const Pixels* mask, const Lens& lens, const Camera& camera,
                   Alpha alpha);
// Half as wide and high, both at least 2.
Picture halved(const Picture& picture);

// In a fifth of the memory, almost as it was: no training notices the difference.
class PackedPicture {
 public:
  static Result<PackedPicture> pack(Picture picture);
  Result<Picture> unpack() const;
  size_t bytes() const { return colors_.size() + others_.bytes(); }

 private:
  std::vector<uint8_t> colors_;
  Picture others_;  // size, alpha and weight
};

}  // namespace trainer
