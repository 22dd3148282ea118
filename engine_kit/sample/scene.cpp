#include "scene.h"

#include <algorithm>
#include <limits>
#include <numbers>

#include "base/threads.h"

namespace sample {
namespace {

constexpr Vector kRoomLow{-3.2f, -2.8f, 0}, kRoomHigh{3.2f, 2.8f, 2.7f};
const Vector kLight = unit(Vector{0.5f, 0.35f, 1.0f});
constexpr float kNear = 1e-4f;

Vector turned(Vector v, float cosine, float sine) {
  return {cosine * v.x - sine * v.y, sine * v.x + cosine * v.y, v.z};
}

float part(Vector v, int axis) { return axis == 0 ? v.x : axis == 1 ? v.y : v.z; }

// Where a ray enters and leaves a box around the origin, and through which pair of faces.
struct Span {
  float enter = -std::numeric_limits<float>::max(), leave = std::numeric_limits<float>::max();
  int enter_axis = 0, leave_axis = 0;
};

Span box_span(Vector low, Vector high, Vector origin, Vector direction) {
  Span span;
  for (int axis = 0; axis < 3; ++axis) {
    const float inverse = 1 / part(direction, axis);
    float a = (part(low, axis) - part(origin, axis)) * inverse;
    float b = (part(high, axis) - part(origin, axis)) * inverse;
    if (a > b) std::swap(a, b);
    if (a > span.enter) span.enter = a, span.enter_axis = axis;
    if (b < span.leave) span.leave = b, span.leave_axis = axis;
  }
  return span;
}

Vector face_normal(int axis, float sign) {
  return {axis == 0 ? sign : 0, axis == 1 ? sign : 0, axis == 2 ? sign : 0};
}

// A different piece of the texture on each face.
std::pair<float, float> face_place(Vector point, int axis, bool far_side) {
  const float shift = 0.37f * axis + (far_side ? 0.53f : 0);
  if (axis == 0) return {point.y + shift, point.z + shift};
  if (axis == 1) return {point.x + shift, point.z + shift};
  return {point.x + shift, point.y + shift};
}

}  // namespace

Camera::Axes Camera::axes() const {
  const Vector forward = unit(target - position);
  const Vector right = unit(cross(forward, {0, 0, 1}));
  return {.right = right, .down = cross(forward, right), .forward = forward};
}

Scene::Scene(uint32_t place) {
  constexpr int kRoomPatches = 26, kObjectPatches = 14;
  constexpr Colour kFloor{0.52f, 0.42f, 0.32f}, kWall{0.66f, 0.64f, 0.58f};
  constexpr Colour kWood{0.45f, 0.30f, 0.20f}, kRed{0.70f, 0.30f, 0.25f},
      kBlue{0.25f, 0.45f, 0.65f}, kGreen{0.35f, 0.55f, 0.30f}, kYellow{0.75f, 0.62f, 0.25f};
  const auto paint = [&](Colour tint, int patches) {
    textures_.emplace_back(100 * (place - 1) + textures_.size(), tint, patches);
  };
  for (const Colour tint : {kWall, kWall, kWall, kWall, kFloor, kWall}) paint(tint, kRoomPatches);
  for (const Colour tint : {kWood, kRed, kBlue, kGreen, kYellow, kBlue, kRed})
    paint(tint, kObjectPatches);

  const auto put = [&](Solid::Kind kind, Vector centre, Vector half, float turn) {
    solids_.push_back({kind, centre, half, std::cos(turn), std::sin(turn), solids_.size() + 6});
  };
  put(Solid::kBox, {0, 0, 0.25f}, {0.55f, 0.45f, 0.25f}, 0.2f);  // the table
  put(Solid::kBox, {-0.25f, -0.12f, 0.62f}, {0.16f, 0.11f, 0.12f}, 0.6f);
  put(Solid::kBall, {0.2f, -0.15f, 0.66f}, {0.16f, 0.16f, 0.16f}, 0);
  put(Solid::kDrum, {0.02f, 0.2f, 0.68f}, {0.1f, 0.1f, 0.18f}, 0);
  put(Solid::kBox, {0.34f, 0.18f, 0.55f}, {0.1f, 0.14f, 0.05f}, -0.4f);
  put(Solid::kBox, {0.9f, 0.75f, 0.15f}, {0.17f, 0.17f, 0.15f}, 0.9f);
  put(Solid::kDrum, {-0.95f, 0.5f, 0.22f}, {0.16f, 0.16f, 0.22f}, 0);
}

std::optional<Scene::Hit> Scene::hit(const Solid& solid, Vector origin, Vector direction) {
  const Vector away = origin - solid.centre;
  const float ahead = dot(away, direction);
  if (dot(away, away) - ahead * ahead > dot(solid.half, solid.half)) return std::nullopt;
  const Vector from = turned(away, solid.cosine, -solid.sine);
  const Vector along = turned(direction, solid.cosine, -solid.sine);
  Hit hit;
  hit.texture = solid.texture;

  if (solid.kind == Solid::kBall) {
    const float radius = solid.half.x, b = dot(from, along);
    const float rest = b * b - dot(from, from) + radius * radius;
    if (rest < 0) return std::nullopt;
    hit.distance = -b - std::sqrt(rest);
    if (hit.distance < kNear) return std::nullopt;
    hit.normal = (from + along * hit.distance) * (1 / radius);
    // Two caps, each painted from above or below, have no seam that stretches the paint.
    hit.u = hit.normal.x * radius * 1.3f + (hit.normal.z > 0 ? 0 : 0.5f);
    hit.v = hit.normal.y * radius * 1.3f;
    if (std::abs(hit.normal.z) < 0.6f) {
      hit.u = std::atan2(hit.normal.y, hit.normal.x) * radius;
      hit.v = hit.normal.z * radius * 1.2f + 0.25f;
    }
    return hit;
  }

  const Span span = box_span(solid.half * -1, solid.half, from, along);
  if (span.enter > span.leave || span.leave < kNear) return std::nullopt;
  if (solid.kind == Solid::kBox) {
    if (span.enter < kNear) return std::nullopt;
    hit.distance = span.enter;
    const bool far_side = part(along, span.enter_axis) < 0;
    hit.normal =
        turned(face_normal(span.enter_axis, far_side ? 1.0f : -1.0f), solid.cosine, solid.sine);
    std::tie(hit.u, hit.v) = face_place(from + along * hit.distance, span.enter_axis, far_side);
    return hit;
  }

  const float radius = solid.half.x;
  const float a = along.x * along.x + along.y * along.y;
  const float b = from.x * along.x + from.y * along.y;
  const float c = from.x * from.x + from.y * from.y - radius * radius;
  if (along.z < 0) {  // the lid
    hit.distance = (solid.half.z - from.z) / along.z;
    const Vector point = from + along * hit.distance;
    if (hit.distance > kNear && std::hypot(point.x, point.y) < radius) {
      hit.normal = {0, 0, 1};
      hit.u = point.x, hit.v = point.y;
      return hit;
    }
  }
  if (b * b < a * c) return std::nullopt;
  hit.distance = (-b - std::sqrt(b * b - a * c)) / a;
  const Vector point = from + along * hit.distance;
  if (hit.distance < kNear || std::abs(point.z) > solid.half.z) return std::nullopt;
  hit.normal = {point.x / radius, point.y / radius, 0};
  hit.u = std::atan2(point.y, point.x) * radius + 0.5f;
  hit.v = point.z + 0.5f;
  return hit;
}

Scene::Hit Scene::wall(Vector origin, Vector direction) const {
  const Span span = box_span(kRoomLow, kRoomHigh, origin, direction);
  Hit hit;
  hit.distance = span.leave;
  const bool far_side = part(direction, span.leave_axis) > 0;
  hit.normal = face_normal(span.leave_axis, far_side ? -1.0f : 1.0f);
  std::tie(hit.u, hit.v) = face_place(origin + direction * hit.distance, span.leave_axis, far_side);
  hit.texture = 2 * span.leave_axis + (far_side ? 1 : 0);
  // The paint repeats only beyond the room.
  hit.scale = 0.15f;
  hit.u *= hit.scale, hit.v *= hit.scale;
  return hit;
}

Colour Scene::seen(Vector origin, Vector direction, float spread) const {
  Hit nearest = wall(origin, direction);
  for (const Solid& solid : solids_)
    if (const auto found = hit(solid, origin, direction);
        found && found->distance < nearest.distance)
      nearest = *found;

  const float facing = std::max(0.25f, -dot(nearest.normal, direction));
  const float width = nearest.distance * spread / facing * nearest.scale;
  const Colour paint = textures_[nearest.texture].at(nearest.u, nearest.v, width);
  float light = std::max(0.0f, dot(nearest.normal, kLight));
  const Vector point = origin + direction * nearest.distance + nearest.normal * 1e-3f;
  if (light > 0 && std::ranges::any_of(solids_, [&](const Solid& solid) {
        return hit(solid, point, kLight).has_value();
      }))
    light = 0;
  return paint * (0.6f + 0.4f * light);
}

std::vector<uint8_t> Scene::picture(const Camera& camera) const {
  const auto [right, down, forward] = camera.axes();
  const size_t width = camera.size.width, height = camera.size.height;
  constexpr float kPi = std::numbers::pi_v<float>;
  const bool panorama = camera.is_panorama();
  const float focal_length = panorama ? width / (2 * kPi) : camera.focal_length;
  const float spread = 0.6f / focal_length;

  // One ray through each corner that pixels share: four to a pixel for the price of one.
  std::vector<Colour> corners((width + 1) * (height + 1));
  const auto look = [&](size_t y) -> torvane::Result<> {
    const float below = (y - height * 0.5f) / focal_length;
    const Vector row = forward + down * below;
    for (size_t x = 0; x <= width; ++x) {
      const float across = (x - width * 0.5f) / focal_length;
      const Vector level = forward * std::cos(across) + right * std::sin(across);
      const Vector direction =
          panorama ? level * std::cos(below) + down * std::sin(below) : unit(row + right * across);
      corners[y * (width + 1) + x] = seen(camera.position, direction, spread);
    }
    return {};
  };
  (void)torvane::parallel_for(height + 1, {}, look);  // look() does not fail

  std::vector<uint8_t> pixels;
  pixels.reserve(width * height * 3);
  for (size_t y = 0; y < height; ++y)
    for (size_t x = 0; x < width; ++x) {
      const Colour* corner = &corners[y * (width + 1) + x];
      const Colour colour = corner[0] + corner[1] + corner[width + 1] + corner[width + 2];
      for (const float part : {colour.red, colour.green, colour.blue})
        pixels.push_back(static_cast<uint8_t>(part * (255 / 4.0f) + 0.5f));
    }
  return pixels;
}

}  // namespace sample
