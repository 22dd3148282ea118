#include "trainer/projection.h"

#include <algorithm>
#include <cmath>

namespace trainer {
namespace {

// The loss is a mean over these; the pull is for all of them together.
constexpr float kChannels = 3;
constexpr float kNearest = 0.01f;
constexpr float kLog2E = 1.44269504f;
constexpr float kMostCorrelation = 0.999998f;

// The road from a splat to its two-dimensional covariance.
struct Shape {
  float at[3];           // mean in the camera's frame
  float inverse_length;  // of the quaternion
  float q[4];            // normalised
  float scale[3];
  float turn[3][3];          // rotation of the splat
  float axes[3][3];          // turn with each column scaled
  float slope_x, slope_y;    // x/z and y/z, kept near the picture
  bool bound_x, bound_y;     // whether they had to be
  float to_picture[2][3];    // derivative of the pixel by the point in the world
  float picture_axes[2][3];  // to_picture times axes
  float xx, xy, yy;          // covariance
};

bool find_shape(const Splat& splat, const Camera& camera, Shape& s) {
  const auto& w = camera.rotation;
  for (int i = 0; i < 3; ++i) {
    s.at[i] = w[3 * i] * splat.mean[0] + w[3 * i + 1] * splat.mean[1] +
              w[3 * i + 2] * splat.mean[2] + camera.translation[i];
  }
  const float z = s.at[2];
  if (!(z > kNearest)) return false;
  // Beyond this the tangent plane says nothing about the picture any more.
  const float margin_x = 0.15f * float(camera.width) / camera.fx;
  const float margin_y = 0.15f * float(camera.height) / camera.fy;
  const float x = s.at[0] / z, y = s.at[1] / z;
  s.slope_x = std::clamp(x, -camera.cx / camera.fx - margin_x,
                         (float(camera.width) - camera.cx) / camera.fx + margin_x);
  s.slope_y = std::clamp(y, -camera.cy / camera.fy - margin_y,
                         (float(camera.height) - camera.cy) / camera.fy + margin_y);
  s.bound_x = s.slope_x != x, s.bound_y = s.slope_y != y;

  const float* raw = splat.rotation;
  s.inverse_length =
      1 / std::sqrt(raw[0] * raw[0] + raw[1] * raw[1] + raw[2] * raw[2] + raw[3] * raw[3]);
  for (int i = 0; i < 4; ++i) s.q[i] = raw[i] * s.inverse_length;
  const auto [qw, qx, qy, qz] = s.q;
  const float turn[3][3] = {
      {1 - 2 * (qy * qy + qz * qz), 2 * (qx * qy - qw * qz), 2 * (qx * qz + qw * qy)},
      {2 * (qx * qy + qw * qz), 1 - 2 * (qx * qx + qz * qz), 2 * (qy * qz - qw * qx)},
      {2 * (qx * qz - qw * qy), 2 * (qy * qz + qw * qx), 1 - 2 * (qx * qx + qy * qy)}};
  for (int j = 0; j < 3; ++j) {
    s.scale[j] = std::exp(splat.scale[j]);
    for (int i = 0; i < 3; ++i) {
      s.turn[i][j] = turn[i][j];
      s.axes[i][j] = turn[i][j] * s.scale[j];
    }
    s.to_picture[0][j] = camera.fx / z * (w[j] - s.slope_x * w[6 + j]);
    s.to_picture[1][j] = camera.fy / z * (w[3 + j] - s.slope_y * w[6 + j]);
  }
  for (int i = 0; i < 2; ++i) {
    for (int j = 0; j < 3; ++j) {
      s.picture_axes[i][j] = s.to_picture[i][0] * s.axes[0][j] + s.to_picture[i][1] * s.axes[1][j] +
                             s.to_picture[i][2] * s.axes[2][j];
    }
  }
  const auto& [u, v] = s.picture_axes;
  s.xx = u[0] * u[0] + u[1] * u[1] + u[2] * u[2] + camera.blur;
  s.xy = u[0] * v[0] + u[1] * v[1] + u[2] * v[2];
  s.yy = v[0] * v[0] + v[1] * v[1] + v[2] * v[2] + camera.blur;
  // A longer and thinner one than floats can tell would grow brighter away from its centre.
  const float most = kMostCorrelation * std::sqrt(s.xx * s.yy);
  s.xy = std::clamp(s.xy, -most, most);
  return true;
}

// The spherical harmonics in the direction from the camera to the splat.
void find_basis(const Splat& splat, const Camera& camera, int degree, float* basis) {
  basis[0] = 0.28209479f;
  if (degree < 1) return;
  float x = splat.mean[0] - camera.position[0], y = splat.mean[1] - camera.position[1],
        z = splat.mean[2] - camera.position[2];
  const float scale = 1 / std::sqrt(x * x + y * y + z * z);
  x *= scale, y *= scale, z *= scale;
  basis[1] = -0.48860251f * y;
  basis[2] = 0.48860251f * z;
  basis[3] = -0.48860251f * x;
  if (degree < 2) return;
  basis[4] = 1.09254843f * x * y;
  basis[5] = -1.09254843f * y * z;
  basis[6] = 0.31539157f * (2 * z * z - x * x - y * y);
  basis[7] = -1.09254843f * x * z;
  basis[8] = 0.54627421f * (x * x - y * y);
  if (degree < 3) return;
  basis[9] = -0.59004359f * y * (3 * x * x - y * y);
  basis[10] = 2.89061144f * x * y * z;
  basis[11] = -0.45704579f * y * (4 * z * z - x * x - y * y);
  basis[12] = 0.37317633f * z * (2 * z * z - 3 * x * x - 3 * y * y);
  basis[13] = -0.45704579f * x * (4 * z * z - x * x - y * y);
  basis[14] = 1.44530572f * z * (x * x - y * y);
  basis[15] = -0.59004359f * x * (x * x - 3 * y * y);
}

void find_color(const Splat& splat, const float* basis, int degree, float* color) {
  for (int c = 0; c < 3; ++c) color[c] = 0.5f;
  for (int k = 0; k < coefficients(degree); ++k) {
    for (int c = 0; c < 3; ++c) color[c] += basis[k] * splat.sh[3 * k + c];
  }
}

}  // namespace

bool project(const Splat& splat, const Camera& camera, int degree, Footprint& f) {
  const float opacity = std::min(sigmoid(splat.opacity), kMostAlpha);
  if (!(opacity > kLeastAlpha)) return false;
  Shape s;
  if (!find_shape(splat, camera, s)) return false;
  f.x = camera.fx * s.at[0] / s.at[2] + camera.cx;
  f.y = camera.fy * s.at[1] / s.at[2] + camera.cy;

  const float reach = std::sqrt(2 * std::log(opacity / kLeastAlpha));
  const float reach_x = reach * std::sqrt(s.xx), reach_y = reach * std::sqrt(s.yy);
  const float left = std::max(0.f, std::ceil(f.x - reach_x - 0.5f));
  const float right = std::min(float(camera.width - 1), std::floor(f.x + reach_x - 0.5f));
  const float top = std::max(0.f, std::ceil(f.y - reach_y - 0.5f));
  const float bottom = std::min(float(camera.height - 1), std::floor(f.y + reach_y - 0.5f));
  const float determinant = s.xx * s.yy - s.xy * s.xy;
  if (!(left <= right && top <= bottom && determinant > 0)) return false;
  f.left = int16_t(left), f.right = int16_t(right);
  f.top = int16_t(top), f.bottom = int16_t(bottom);

  f.xx = -0.5f * kLog2E * s.yy / determinant;
  f.xy = kLog2E * s.xy / determinant;
  f.yy = -0.5f * kLog2E * s.xx / determinant;
  f.peak = std::log2(opacity);
  f.depth = s.at[2];
  float basis[16];
  find_basis(splat, camera, degree, basis);
  find_color(splat, basis, degree, f.color);
  for (float& c : f.color) c = std::max(0.f, c);
  return true;
}

float backproject(const Splat& splat, const Camera& camera, int degree, const PixelSums& sums,
                  Splat& gradient) {
  Shape s;
  if (!find_shape(splat, camera, s)) return 0;
  // One that is as solid as can be is held there unless it is asked to fade.
  const float opacity = sigmoid(splat.opacity);
  gradient.opacity = opacity > kMostAlpha && sums.d < 0 ? 0 : sums.d * (1 - opacity);

  float basis[16], color[3];
  find_basis(splat, camera, degree, basis);
  find_color(splat, basis, degree, color);
  for (int c = 0; c < 3; ++c) {
    // A channel below black is held there unless it is asked to rise.
    const float d = color[c] < 0 && sums.color[c] > 0 ? 0 : sums.color[c];
    for (int k = 0; k < coefficients(degree); ++k) gradient.sh[3 * k + c] = d * basis[k];
  }

  // Centre and inverse covariance, then the covariance: dC = -C⁻¹ d(C⁻¹) C⁻¹.
  const float determinant = s.xx * s.yy - s.xy * s.xy;
  const float a = s.yy / determinant, b = -s.xy / determinant, c = s.xx / determinant;
  const float d_x = a * sums.dx + b * sums.dy, d_y = b * sums.dx + c * sums.dy;
  const float h_xx = a * sums.dxx + b * sums.dxy, h_xy = a * sums.dxy + b * sums.dyy;
  const float h_yx = b * sums.dxx + c * sums.dxy, h_yy = b * sums.dxy + c * sums.dyy;
  const float d_xx = 0.5f * (h_xx * a + h_xy * b), d_xy = 0.5f * (h_xx * b + h_xy * c),
              d_yy = 0.5f * (h_yx * b + h_yy * c);

  float d_axes[3][3], d_to_picture[2][3];
  const auto& [u, v] = s.picture_axes;
  float d_u[3], d_v[3];
  for (int j = 0; j < 3; ++j) {
    d_u[j] = 2 * (d_xx * u[j] + d_xy * v[j]);
    d_v[j] = 2 * (d_xy * u[j] + d_yy * v[j]);
  }
  for (int i = 0; i < 3; ++i) {
    d_to_picture[0][i] = d_to_picture[1][i] = 0;
    for (int j = 0; j < 3; ++j) {
      d_axes[i][j] = s.to_picture[0][i] * d_u[j] + s.to_picture[1][i] * d_v[j];
      d_to_picture[0][i] += d_u[j] * s.axes[i][j];
      d_to_picture[1][i] += d_v[j] * s.axes[i][j];
    }
  }

  float r[3][3];  // gradient of the splat's rotation matrix
  for (int j = 0; j < 3; ++j) {
    gradient.scale[j] = 0;
    for (int i = 0; i < 3; ++i) {
      gradient.scale[j] += d_axes[i][j] * s.axes[i][j];
      r[i][j] = d_axes[i][j] * s.scale[j];
    }
  }
  const auto [qw, qx, qy, qz] = s.q;
  const float d_q[4] = {
      2 * (qx * (r[2][1] - r[1][2]) + qy * (r[0][2] - r[2][0]) + qz * (r[1][0] - r[0][1])),
      2 * (qy * (r[0][1] + r[1][0]) + qz * (r[0][2] + r[2][0]) + qw * (r[2][1] - r[1][2]) -
           2 * qx * (r[1][1] + r[2][2])),
      2 * (qx * (r[0][1] + r[1][0]) + qz * (r[1][2] + r[2][1]) + qw * (r[0][2] - r[2][0]) -
           2 * qy * (r[0][0] + r[2][2])),
      2 * (qx * (r[0][2] + r[2][0]) + qy * (r[1][2] + r[2][1]) + qw * (r[1][0] - r[0][1]) -
           2 * qz * (r[0][0] + r[1][1]))};
  const float along = d_q[0] * qw + d_q[1] * qx + d_q[2] * qy + d_q[3] * qz;
  for (int i = 0; i < 4; ++i) gradient.rotation[i] = (d_q[i] - along * s.q[i]) * s.inverse_length;

  // The point in the camera's frame moves the centre and tilts the tangent plane.
  const auto& w = camera.rotation;
  const float z = s.at[2], x = s.at[0] / z, y = s.at[1] / z;
  float d_at[3] = {d_x * camera.fx / z, d_y * camera.fy / z,
                   -(d_x * camera.fx * x + d_y * camera.fy * y) / z};
  float d_slope_x = 0, d_slope_y = 0;
  for (int j = 0; j < 3; ++j) {
    d_at[2] -=
        (d_to_picture[0][j] * s.to_picture[0][j] + d_to_picture[1][j] * s.to_picture[1][j]) / z;
    d_slope_x -= d_to_picture[0][j] * camera.fx / z * w[6 + j];
    d_slope_y -= d_to_picture[1][j] * camera.fy / z * w[6 + j];
  }
  if (!s.bound_x) d_at[0] += d_slope_x / z, d_at[2] -= d_slope_x * x / z;
  if (!s.bound_y) d_at[1] += d_slope_y / z, d_at[2] -= d_slope_y * y / z;
  for (int j = 0; j < 3; ++j) {
    gradient.mean[j] = w[j] * d_at[0] + w[3 + j] * d_at[1] + w[6 + j] * d_at[2];
  }
  return kChannels * std::hypot(d_x * float(camera.width), d_y * float(camera.height));
}

}  // namespace trainer
