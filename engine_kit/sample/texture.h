// Painted surfaces for the sample scene: patches of colour with fine grain, so that each spot looks
// like no other and feature detectors find plenty of corners.
#pragma once

#include <cstdint>
#include <vector>

namespace sample {

struct Colour {
  float red = 0, green = 0, blue = 0;  // 0 to 1, as in the picture

  friend Colour operator+(Colour a, Colour b) {
    return {a.red + b.red, a.green + b.green, a.blue + b.blue};
  }
  friend Colour operator*(Colour a, float f) { return {a.red * f, a.green * f, a.blue * f}; }
};

// A square picture that repeats, one metre wide, with its reduced copies.
class Texture {
 public:
  // The same seed gives the same picture. Colours lie around the tint; `patches` fit side by side.
  Texture(uint32_t seed, Colour tint, int patches);

  // The colour at a place in metres, averaged over a spot of this width.
  Colour at(float u, float v, float width) const;

 private:
  Colour bilinear(size_t level, float u, float v) const;

  std::vector<std::vector<Colour>> levels_;  // 1024, 512, ... 1 texels wide
};

}  // namespace sample
