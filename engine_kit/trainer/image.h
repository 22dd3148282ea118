// Floating-point pictures: four planes of rows whose length is a multiple of the vector width.
#pragma once

#include <vector>

#include "trainer/lanes.h"

namespace trainer {

class Image {
 public:
  static constexpr int kPlanes = 4;  // red, green, blue, and what shines through from behind
  static constexpr int kRowMultiple = 16;

  Image() = default;
  Image(int width, int height) { resize(width, height); }

  // A new size makes all values 0.
  void resize(int width, int height) {
    if (width == width_ && height == height_) return;
    width_ = width, height_ = height;
    stride_ = (width + kLanes - 1) / kLanes * kLanes;
    rows_ = (height + kRowMultiple - 1) / kRowMultiple * kRowMultiple;
    blocks_.assign(size_t(stride_) * rows_ * kPlanes / kLanes, {});
  }
  int width() const { return width_; }
  int height() const { return height_; }

  float* row(int plane, int y) {
    return blocks_.data()->values + (size_t(plane) * rows_ + y) * stride_;
  }
  const float* row(int plane, int y) const { return const_cast<Image*>(this)->row(plane, y); }
  Lanes* lanes(int plane, int x, int y) { return reinterpret_cast<Lanes*>(row(plane, y) + x); }
  const Lanes* lanes(int plane, int x, int y) const {
    return const_cast<Image*>(this)->lanes(plane, x, y);
  }

 private:
  struct alignas(4 * kLanes) Block {
    float values[kLanes];
  };
  int width_ = 0, height_ = 0, stride_ = 0, rows_ = 0;
  std::vector<Block> blocks_;
};

}  // namespace trainer
