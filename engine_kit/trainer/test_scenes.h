// What tests and the trial of a card look at: a camera, coloured splats in front of it, and photos.
#pragma once

#include <algorithm>
#include <random>

#include "trainer/image.h"
#include "trainer/picture.h"
#include "trainer/splat.h"

namespace trainer {

inline Camera camera_of(int width, int height) {
  return {width,
          height,
          float(width),
          float(width),
          float(width) / 2,
          float(height) / 2,
          {1, 0, 0, 0, 1, 0, 0, 0, 1},
          {0, 0, 3},
          {0, 0, -3}};
}

// Of all shapes; `size` makes them smaller.
inline Model some_splats(size_t count, float size = 1) {
  std::mt19937 random(7);
  const auto between = [&](float low, float high) {
    return std::uniform_real_distribution<float>(low, high)(random);
  };
  Model model(count);
  for (Splat& splat : model) {
    splat = {.opacity = between(-2, 3)};
    for (float& v : splat.mean) v = between(-0.8f, 0.8f);
    for (float& v : splat.rotation) v = between(-1, 1);
    for (float& v : splat.scale) v = between(-3, -1) + std::log(size);
    for (float& v : splat.sh) v = between(-0.1f, 0.1f);
    for (int c = 0; c < 3; ++c) splat.sh[c] = between(0, 1);
  }
  return model;
}

// Faint and narrow ones in all directions; their length is a logarithm, as scales are.
inline Model long_splats(size_t count, float length) {
  Model model = some_splats(count, 0.1f);
  for (size_t i = 0; i < count; ++i) {
    model[i].scale[i % 3] += length;
    model[i].opacity -= 3;
  }
  return model;
}

inline Picture photo_of(const Image& image) {
  Picture photo{image.width(), image.height(), {}};
  for (int c = 0; c < 3; ++c) {
    for (int y = 0; y < photo.height; ++y) {
      for (int x = 0; x < photo.width; ++x) {
        photo.planes[size_t(c)].push_back(
            uint8_t(std::clamp(255 * image.row(c, y)[x] + 0.5f, 0.f, 255.f)));
      }
    }
  }
  return photo;
}

}  // namespace trainer
