// A pinhole camera in its place.
#pragma once

#include <array>
#include <cstdint>

namespace trainer {

struct Camera {
  int width = 0, height = 0;
  float fx = 0, fy = 0, cx = 0, cy = 0;  // pixels; the first pixel's centre is 0.5, 0.5
  std::array<float, 9> rotation{};       // from the world to the camera, row by row
  std::array<float, 3> translation{};
  std::array<float, 3> position{};
  // Added to both variances of a splat, so that none falls between the pixels.
  float blur = 0.3f;

  uint64_t pixels() const { return uint64_t(width) * uint64_t(height); }
  // The same view in a picture of another size.
  Camera resized(int new_width, int new_height) const {
    Camera camera = *this;
    const float x = float(new_width) / float(width), y = float(new_height) / float(height);
    camera.width = new_width, camera.height = new_height;
    camera.fx *= x, camera.cx *= x, camera.fy *= y, camera.cy *= y;
    return camera;
  }
  // What is left of a picture when each four pixels become one.
  Camera halved() const {
    Camera camera = *this;
    camera.width /= 2, camera.height /= 2;
    for (float* length : {&camera.fx, &camera.fy, &camera.cx, &camera.cy}) *length /= 2;
    camera.blur /= 4;
    return camera;
  }
};

}  // namespace trainer
