#include "reconstruction/colmap/similarity.h"

#include "base/numbers.h"
#include "base/text.h"
#include "json/record.h"
#include "platform/files.h"
#include "reconstruction/colmap/geodesy.h"

namespace torvane::reconstruction {

JSON_RECORD(Similarity, required("rotation", &Similarity::rotation),
            required("scale", &Similarity::scale),
            required("translation", &Similarity::translation));

namespace {

constexpr double kLeastScale = 1e-12;

bool is_about(double value, double expected) { return std::abs(value - expected) <= 1e-6; }

Point turned(const Matrix3& rotation, const Point& point) {
  return {dot(rotation[0], point), dot(rotation[1], point), dot(rotation[2], point)};
}

// Neither a mirror nor a distortion.
bool is_rotation(const Matrix3& m) {
  const Point normal = {m[0][1] * m[1][2] - m[0][2] * m[1][1],
                        m[0][2] * m[1][0] - m[0][0] * m[1][2],
                        m[0][0] * m[1][1] - m[0][1] * m[1][0]};
  for (size_t i = 0; i < 3; ++i)
    for (size_t j = 0; j <= i; ++j)
      if (!is_about(dot(m[i], m[j]), i == j)) return false;
  return is_about(dot(normal, m[2]), 1);
}

std::optional<Similarity> from_matrix(const std::vector<double>& values) {
  std::array<double, 16> matrix;
  std::ranges::copy(values, matrix.begin());
  const auto& m = matrix;
  if (m[12] != 0 || m[13] != 0 || m[14] != 0 || m[15] != 1) return std::nullopt;
  const double scale = std::hypot(m[0], m[1], m[2]);
  if (!(scale > kLeastScale)) return std::nullopt;
  const Similarity similarity{.rotation = rotation_from_similarity(matrix, scale),
                              .scale = scale,
                              .translation = {m[3], m[7], m[11]}};
  return is_rotation(similarity.rotation) ? std::optional(similarity) : std::nullopt;
}

std::optional<Similarity> from_quaternion(const std::vector<double>& v) {
  const double length = v[1] * v[1] + v[2] * v[2] + v[3] * v[3] + v[4] * v[4];
  if (!(v[0] > kLeastScale) || !is_about(length, 1)) return std::nullopt;
  return Similarity{.rotation = to_matrix({v[2], v[3], v[4], v[1]}),
                    .scale = v[0],
                    .translation = {v[5], v[6], v[7]}};
}

}  // namespace

Point Similarity::apply(const Point& point) const {
  Point moved = turned(rotation, point);
  for (size_t axis = 0; axis < 3; ++axis) moved[axis] = scale * moved[axis] + translation[axis];
  return moved;
}

Similarity compose_similarity(const Similarity& first, const Similarity& second) {
  Similarity both{.scale = second.scale * first.scale,
                  .translation = second.apply(first.translation)};
  for (size_t column = 0; column < 3; ++column) {
    const auto& r = first.rotation;
    const Point image = turned(second.rotation, {r[0][column], r[1][column], r[2][column]});
    for (size_t row = 0; row < 3; ++row) both.rotation[row][column] = image[row];
  }
  return both;
}

std::optional<Similarity> read_similarity_file(const Path& path) {
  constexpr uint64_t kMostBytes = 1 << 16;
  const auto text = platform::read_file(path, kMostBytes);
  if (!text) return std::nullopt;
  std::vector<double> values;
  for (std::string_view word : words(*text)) {
    const auto value = parse_number<double>(word);
    if (!value || !std::isfinite(*value)) return std::nullopt;
    values.push_back(*value);
  }
  if (values.size() == 16) return from_matrix(values);
  return values.size() == 8 ? from_quaternion(values) : std::nullopt;
}

}  // namespace torvane::reconstruction
