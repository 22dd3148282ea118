// The records of layout.glsl, which tells what they mean.
#pragma once

#include <algorithm>
#include <cstdint>

#include "trainer/camera.h"

namespace trainer::card {

constexpr uint32_t kTile = 16;

struct View {
  Camera camera;
  int32_t degree;
  uint32_t splats;
  uint32_t stride;
  uint32_t across, down;

  View(const Camera& camera, int degree, size_t splats, uint32_t stride)
      : camera(camera),
        degree(degree),
        splats(uint32_t(splats)),
        stride(stride),
        across((uint32_t(camera.width) + kTile - 1) / kTile),
        down((uint32_t(camera.height) + kTile - 1) / kTile) {}
};
static_assert(sizeof(View) == 4 * 27);

constexpr uint32_t kItems = 2048;
struct Size {
  uint32_t groups, one = 1, one_too = 1, items;

  explicit Size(size_t items)
      : groups(uint32_t((items + kItems - 1) / kItems)), items(uint32_t(items)) {}
};

struct Footprint {
  float x, y, xx, xy, yy, peak;
  uint32_t color[2];
};
struct Tiles {
  uint32_t corner, size, mask, first;
};
struct Sums {
  float d, dx, dy, dxx, dxy, dyy;
  uint32_t color[2];
};

}  // namespace trainer::card
