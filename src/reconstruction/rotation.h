// Points and how they are turned.
#pragma once

#include <array>

namespace torvane::reconstruction {

using Point = std::array<double, 3>;
using Matrix3 = std::array<std::array<double, 3>, 3>;  // row after row
using Quaternion = std::array<double, 4>;              // x, y, z, w

double dot(const Point& a, const Point& b);
Point cross(const Point& a, const Point& b);

// Turns by b first, then by a.
Quaternion multiply(const Quaternion& a, const Quaternion& b);
// Without a usable length: no rotation.
Quaternion normalized(const Quaternion& quaternion);
Point rotate_by_quaternion(const Quaternion& rotation, const Point& point);
Matrix3 to_matrix(const Quaternion& rotation);

}  // namespace torvane::reconstruction
