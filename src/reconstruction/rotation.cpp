#include "reconstruction/rotation.h"

#include <cmath>
#include <limits>

namespace torvane::reconstruction {

double dot(const Point& a, const Point& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Point cross(const Point& a, const Point& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

Quaternion multiply(const Quaternion& a, const Quaternion& b) {
  const auto& [ax, ay, az, aw] = a;
  const auto& [bx, by, bz, bw] = b;
  return {aw * bx + ax * bw + ay * bz - az * by, aw * by - ax * bz + ay * bw + az * bx,
          aw * bz + ax * by - ay * bx + az * bw, aw * bw - ax * bx - ay * by - az * bz};
}

Quaternion normalized(const Quaternion& quaternion) {
  const auto& [x, y, z, w] = quaternion;
  const double length = std::sqrt(x * x + y * y + z * z + w * w);
  if (!std::isfinite(length) || length <= std::numeric_limits<double>::epsilon())
    return {0, 0, 0, 1};
  return {x / length, y / length, z / length, w / length};
}

Point rotate_by_quaternion(const Quaternion& rotation, const Point& point) {
  const auto& [x, y, z, w] = rotation;
  const Quaternion turned =
      multiply(multiply(rotation, {point[0], point[1], point[2], 0}), {-x, -y, -z, w});
  return {turned[0], turned[1], turned[2]};
}

Matrix3 to_matrix(const Quaternion& rotation) {
  const auto& [x, y, z, w] = rotation;
  return {{{1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)},
           {2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)},
           {2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)}}};
}

}  // namespace torvane::reconstruction
