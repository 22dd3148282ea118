// What one splat looks like from one camera, and how that changes with the splat.
#pragma once

#include "trainer/camera.h"
#include "trainer/lanes.h"
#include "trainer/splat.h"

namespace trainer {

constexpr float kLeastAlpha = 1.f / 255;  // fainter pixels are left out
constexpr float kMostAlpha = 0.99f;       // something always shines through

struct alignas(64) Footprint {
  float x, y;  // centre, pixels
  // At dx, dy from the centre alpha is 2^(xx dx² + xy dx dy + yy dy² + peak).
  float xx, xy, yy, peak;
  float color[3];
  float depth;
  uint32_t splat;
  // The pixels, all inside the picture, where it can be seen; both ends count.
  int16_t left, right, top, bottom;
  uint32_t first_sums;  // see Renderer
};

// Sums over the pixels of a splat, from which its gradient follows. With e the exponent of alpha
// and d its gradient in a pixel: d, d dx, d dy, d dx², d dx dy, d dy², and the gradients of the
// three colour channels.
struct alignas(4 * kLanes) PixelSums {
  float d, dx, dy, dxx, dxy, dyy, color[3];

  INLINE void add(Lanes all_but_blue, float blue) {
    reinterpret_cast<Lanes&>(d) += all_but_blue;
    color[2] += blue;
  }
  void add(const PixelSums& other) { add(reinterpret_cast<const Lanes&>(other.d), other.color[2]); }
};

// False when nothing of it can be seen.
bool project(const Splat& splat, const Camera& camera, int degree, Footprint& footprint);

// The gradient of everything in the splat, but for the colour's dependence on the mean, which is
// small. The result is how strongly the photo pulls at the splat: a sign that detail is missing
// there. Its unit, and that of the growth threshold, is the change of the loss, summed over the
// colour channels, for a way as long as the picture is wide or high; so the resolution of the
// photos hardly matters.
float backproject(const Splat& splat, const Camera& camera, int degree, const PixelSums& sums,
                  Splat& gradient);

}  // namespace trainer
