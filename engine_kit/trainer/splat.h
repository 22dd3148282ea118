// A model is a list of splats: coloured Gaussians in space.
#pragma once

#include <array>
#include <cmath>
#include <vector>

namespace trainer {

constexpr int kMaxDegree = 3;

// The numbers that training changes, in the form in which it changes them. Gradients and the
// optimiser's moments have the same form.
struct alignas(64) Splat {
  float mean[3];
  float rotation[4];  // quaternion w, x, y, z of any length
  float scale[3];     // logarithms
  float opacity;      // logit
  // Spherical harmonics, three channels for each coefficient. The first is the colour itself.
  float sh[48];
  float unused[5];
};
// The opacity itself, 0 to 1.
inline float sigmoid(float logit) { return 1 / (1 + std::exp(-logit)); }

constexpr int kSplatFloats = sizeof(Splat) / sizeof(float);
static_assert(kSplatFloats == 64);

constexpr int coefficients(int degree) { return (degree + 1) * (degree + 1); }
// The leading floats of a splat that matter at this degree, in whole vectors.
constexpr int used_floats(int degree) { return (11 + 3 * coefficients(degree) + 7) / 8 * 8; }

inline float* values(Splat& splat) { return reinterpret_cast<float*>(&splat); }
inline const float* values(const Splat& splat) { return reinterpret_cast<const float*>(&splat); }

// Whether it can be drawn at all: numbers throughout, and a rotation.
bool is_sound(const Splat& splat);
// Whether nobody would miss it.
bool is_faint(const Splat& splat);

// The way from the centre of the splat to a point on one of its axes, in standard deviations.
std::array<float, 3> along_axis(const Splat& splat, size_t axis, float deviations);
// Two halves along the longest axis, which together look like the whole. The splat becomes one, the
// other is returned.
Splat divide(Splat& splat);

using Model = std::vector<Splat>;

// One to start from.
struct StoredModel {
  Model splats;
  int degree = 0;  // up to which its colours are known
  bool trained = false;
};

}  // namespace trainer
