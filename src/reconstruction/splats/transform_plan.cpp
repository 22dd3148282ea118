#include "reconstruction/splats/transform_plan.h"

#include <cmath>

namespace torvane::reconstruction {
namespace {

bool set_position(const GaussianTransformPlan& plan, char* record) {
  const Point placed = plan.place(record);
  for (size_t axis = 0; axis < 3; ++axis) {
    if (!std::isfinite(static_cast<float>(placed[axis]))) return false;
    set_float(record + plan.position[axis], placed[axis]);
  }
  return true;
}

void turn(const GaussianTransformPlan& plan, char* record) {
  const auto& [w, x, y, z] = plan.rotation;
  const Quaternion turned =
      normalized(multiply(plan.transform.rotation, {float_at(record + x), float_at(record + y),
                                                    float_at(record + z), float_at(record + w)}));
  set_float(record + x, turned[0]);
  set_float(record + y, turned[1]);
  set_float(record + z, turned[2]);
  set_float(record + w, turned[3]);
}

void turn_colours(const GaussianTransformPlan& plan, char* record) {
  const size_t count = plan.f_rest.size() / 3;
  std::array<double, 15> channel;
  for (size_t first = 0; first < plan.f_rest.size(); first += count) {
    for (size_t i = 0; i < count; ++i) channel[i] = float_at(record + plan.f_rest[first + i]);
    plan.harmonics->apply(channel.data(), count);
    for (size_t i = 0; i < count; ++i) set_float(record + plan.f_rest[first + i], channel[i]);
  }
}

}  // namespace

Point GaussianTransformPlan::place(const char* record) const {
  Point point;
  for (size_t axis = 0; axis < 3; ++axis)
    point[axis] = float_at(record + position[axis]) * transform.scale;
  if (turns) point = rotate_by_quaternion(transform.rotation, point);
  for (size_t axis = 0; axis < 3; ++axis) point[axis] += transform.position[axis];
  return point;
}

GaussianTransformPlan prepare_gaussian_transform(const GaussianPlyHeader& header,
                                                 const FileFrameTransform& transform) {
  GaussianTransformPlan plan{.transform = transform,
                             .log_scale = std::log(transform.scale),
                             .stride = header.stride,
                             .position = header.offsets({"x", "y", "z"}),
                             .scale = header.offsets({"scale_0", "scale_1", "scale_2"}),
                             .rotation = header.offsets({"rot_0", "rot_1", "rot_2", "rot_3"})};
  const auto& [x, y, z, w] = transform.rotation;
  plan.turns = std::abs(x) > 1e-12 || std::abs(y) > 1e-12 || std::abs(z) > 1e-12;
  plan.identity = !plan.turns && transform.scale == 1 && transform.position == Point{};
  if (plan.turns && header.f_rest_count > 0) {
    plan.harmonics.emplace(to_matrix(transform.rotation));
    for (size_t i = 0; i < header.f_rest_count; ++i)
      plan.f_rest.push_back(header.property_offsets.find(fmt::format("f_rest_{}", i))->second);
  }
  return plan;
}

Result<> apply_gaussian_transform(const GaussianTransformPlan& plan, std::span<char> records) {
  if (plan.identity) return {};
  for (size_t begin = 0; begin < records.size(); begin += plan.stride) {
    char* record = records.data() + begin;
    if (!set_position(plan, record))
      return fail(unsupported_ply_error("Transform 导致 position 溢出"));
    if (plan.turns) turn(plan, record);
    if (plan.transform.scale != 1)
      for (size_t offset : plan.scale)
        set_float(record + offset, float_at(record + offset) + plan.log_scale);
    if (plan.harmonics) turn_colours(plan, record);
  }
  return {};
}

}  // namespace torvane::reconstruction
