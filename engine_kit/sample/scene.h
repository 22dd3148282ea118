// A small room with a table and a few objects on it, seen by a camera. Lengths are metres, z is up.
#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "texture.h"

namespace sample {

struct Vector {
  float x = 0, y = 0, z = 0;

  friend Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
  friend Vector operator-(Vector a, Vector b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
  friend Vector operator*(Vector a, float f) { return {a.x * f, a.y * f, a.z * f}; }
  friend float dot(Vector a, Vector b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
  friend Vector cross(Vector a, Vector b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
  }
  friend Vector unit(Vector a) { return a * (1 / std::sqrt(dot(a, a))); }
};

struct Size {
  int width = 0, height = 0;
};

// Held upright.
struct Camera {
  Vector position, target;
  Size size;
  float focal_length = 0;  // in pixels; 0 for a panorama of all directions, twice as wide as high

  bool is_panorama() const { return focal_length == 0; }
  struct Axes {
    Vector right, down, forward;
  };
  Axes axes() const;
};

class Scene {
 public:
  // Each place has its own paint.
  explicit Scene(uint32_t place);

  // Rows of 8-bit red, green and blue. The same camera gives the same picture.
  std::vector<uint8_t> picture(const Camera& camera) const;

 private:
  struct Solid {
    enum Kind { kBox, kBall, kDrum } kind;
    Vector centre, half;         // of a ball and a drum, half.x is the radius
    float cosine = 1, sine = 0;  // of its turn about the upright axis
    size_t texture = 0;
  };
  struct Hit {
    float distance = 0;
    Vector normal;
    float u = 0, v = 0;  // where on the texture
    float scale = 1;     // texture widths to a metre
    size_t texture = 0;
  };

  static std::optional<Hit> hit(const Solid& solid, Vector origin, Vector direction);
  Hit wall(Vector origin, Vector direction) const;
  Colour seen(Vector origin, Vector direction, float spread) const;

  std::vector<Solid> solids_;
  std::vector<Texture> textures_;  // first the six sides of the room
};

}  // namespace sample
