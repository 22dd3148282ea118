#include "trainer/starting_points.h"

#include <algorithm>
#include <cmath>

#include "base/threads.h"
#include "trainer/workers.h"

namespace trainer {
namespace {

constexpr int kCells = 32;      // along the longer side of a photo
constexpr int kMostEdge = 127;  // pixels of a sketch
constexpr size_t kSights = 9;   // of a cell
constexpr size_t kFewest = 10;  // with fewer points in it a photo tells nothing about depths

using Vector = std::array<float, 3>;

float distance(const Vector& a, const Vector& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// What a photo shows in one direction.
struct Sight {
  Vector camera, way;  // to a depth of 1
  Vector color;

  Vector at(float depth) const {
    return {camera[0] + depth * way[0], camera[1] + depth * way[1], camera[2] + depth * way[2]};
  }
};

// A small copy of a photo, in cells.
class Sketch {
 public:
  Sketch() = default;
  Sketch(const Photo::Size& photo, const std::vector<Point>& points)
      : camera_(photo.camera), picture_(photo.picture) {
    while (std::max(camera_.width, camera_.height) > kMostEdge &&
           std::min(camera_.width, camera_.height) > 1) {
      picture_ = halved(picture_);
      camera_ = camera_.halved();
    }
    cell_ = float(std::max(camera_.width, camera_.height)) / kCells;
    across_ = int(std::ceil(float(camera_.width) / cell_));
    depths_.resize(size_t(across_) * size_t(std::ceil(float(camera_.height) / cell_)));
    std::vector<float> distances;
    for (const Point& point : points) {
      const Vector position = std::to_array(point.position);
      if (note(position)) distances.push_back(distance(position, camera_.position));
    }
    if (distances.size() < kFewest) {
      depths_.clear();
      return;
    }
    const auto near = distances.begin() + long(distances.size() / 10);
    std::ranges::nth_element(distances, near);
    free_ = *near / 2;
  }

  // That something is there. False where the photo doesn't show it.
  bool note(const Vector& position) {
    const auto place = find(position);
    if (place && !depths_.empty()) {
      float& depth = depths_[size_t(place->y / cell_) * size_t(across_) + size_t(place->x / cell_)];
      depth = std::max(depth, place->depth);
    }
    return place.has_value();
  }

  // The cells in which nothing was noted.
  std::vector<size_t> gaps() const {
    std::vector<size_t> gaps;
    for (size_t i = 0; i < depths_.size(); ++i)
      if (depths_[i] == 0) gaps.push_back(i);
    return gaps;
  }

  // In the nearest cell that has one.
  float depth_near(size_t gap) const {
    const int x = int(gap) % across_, y = int(gap) / across_;
    int least = INT32_MAX;
    float depth = 0;
    for (int i = 0; i < int(depths_.size()); ++i) {
      const int dx = i % across_ - x, dy = i / across_ - y, square = dx * dx + dy * dy;
      if (depths_[size_t(i)] > 0 && square < least) least = square, depth = depths_[size_t(i)];
    }
    return depth;
  }

  // The middle of a cell and what surrounds it; none where nothing is to be learnt.
  std::vector<Sight> look_at(size_t cell) const {
    constexpr float kReach = 4;  // pixels
    const float x = (float(int(cell) % across_) + 0.5f) * cell_;
    const float y = (float(int(cell) / across_) + 0.5f) * cell_;
    std::vector<Sight> sights;
    if (!color_at(x, y) || !has(Picture::kAlpha, x, y)) return sights;
    for (const int i : {4, 0, 1, 2, 3, 5, 6, 7, 8}) {  // of three rows of three
      const float right = x + kReach * float(i % 3 - 1), down = y + kReach * float(i / 3 - 1);
      if (const auto color = color_at(right, down))
        sights.push_back({camera_.position, way(right, down), *color});
    }
    return sights;
  }

  // None where the photo doesn't show it, or isn't to be learnt from.
  std::optional<Vector> color_of(const Vector& position) const {
    const auto place = find(position);
    return place ? color_at(place->x, place->y) : std::nullopt;
  }

  // Whoever takes photos keeps away from things. A splat there would veil whole views.
  bool is_free(const Vector& position) const {
    return distance(position, camera_.position) < free_;
  }

 private:
  struct Place {
    float x, y, depth;
  };
  std::optional<Place> find(const Vector& position) const {
    const auto& r = camera_.rotation;
    const auto part = [&](size_t i) {
      return r[3 * i] * position[0] + r[3 * i + 1] * position[1] + r[3 * i + 2] * position[2] +
             camera_.translation[i];
    };
    const float depth = part(2);
    const Place place{camera_.fx * part(0) / depth + camera_.cx,
                      camera_.fy * part(1) / depth + camera_.cy, depth};
    if (!(depth > 0) || !is_inside(place.x, place.y)) return std::nullopt;
    return place;
  }
  bool is_inside(float x, float y) const {
    return x >= 0 && y >= 0 && x < float(camera_.width) && y < float(camera_.height);
  }
  Vector way(float x, float y) const {
    const auto& r = camera_.rotation;
    const float right = (x - camera_.cx) / camera_.fx, down = (y - camera_.cy) / camera_.fy;
    return {r[0] * right + r[3] * down + r[6], r[1] * right + r[4] * down + r[7],
            r[2] * right + r[5] * down + r[8]};
  }
  // More than half of what a pixel can have.
  bool has(Picture::Plane plane, float x, float y) const {
    const uint8_t* row = picture_.row(plane, int(y));
    return !row || row[int(x)] >= 128;
  }
  // Where there is nothing it is black, as hardly a thing is.
  std::optional<Vector> color_at(float x, float y) const {
    if (!is_inside(x, y) || !has(Picture::kWeight, x, y)) return std::nullopt;
    Vector color;
    for (const auto plane : {Picture::kRed, Picture::kGreen, Picture::kBlue})
      color[plane] = float(picture_.row(plane, int(y))[int(x)]) / 255;
    return color;
  }

  Camera camera_;
  Picture picture_;
  float cell_ = 1;  // pixels
  int across_ = 0;
  std::vector<float> depths_;  // of cells; 0 where none is known
  float free_ = 0;             // so far around the camera there is nothing
};

// How much a photo differs from what another one shows, if that lies so deep: 0 to 1. None where it
// doesn't show it.
std::optional<float> compare(const std::vector<Sight>& sights, float depth, const Sketch& photo) {
  constexpr float kMost = 20.f / 255;
  std::array<Vector, kSights> differences;
  size_t count = 0;
  Vector mean{};
  for (const Sight& sight : sights) {
    const auto color = photo.color_of(sight.at(depth));
    if (!color && count == 0) return std::nullopt;
    if (!color) continue;
    for (size_t c = 0; c < 3; ++c) {
      differences[count][c] = sight.color[c] - (*color)[c];
      mean[c] += differences[count][c];
    }
    ++count;
  }
  // What all have in common may be the exposure, and counts half.
  float total = 0;
  for (const Vector& difference : std::span(differences).first(count)) {
    for (size_t c = 0; c < 3; ++c) total += std::abs(difference[c] - mean[c] / float(2 * count));
  }
  return std::min(total / (float(3 * count) * kMost), 1.f);
}

std::optional<Point> find_point(const std::vector<Sight>& sights, float depth_near,
                                const std::vector<Sketch>& photos) {
  constexpr int kSteps = 8;       // to twice the depth
  constexpr float kStay = 0.05f;  // where all depths look alike, a near one is taken
  float least = 1e9f, best = 0;
  for (int i = -3 * kSteps / 2; i <= 3 * kSteps; ++i) {
    const float octaves = float(i) / kSteps, depth = depth_near * std::exp2(octaves);
    const auto is_free = [&](const Sketch& photo) { return photo.is_free(sights[0].at(depth)); };
    if (std::ranges::any_of(photos, is_free)) continue;
    float total = 0, others = -1;  // the photo itself agrees
    for (const Sketch& photo : photos) {
      if (const auto difference = compare(sights, depth, photo)) total += *difference, ++others;
    }
    const float doubt = total / others + kStay * std::abs(octaves);
    if (others > 0 && doubt < least) least = doubt, best = depth;
  }
  if (best == 0) return std::nullopt;
  const auto [x, y, z] = sights[0].at(best);
  const auto [red, green, blue] = sights[0].color;
  return Point{{x, y, z}, {red, green, blue}};
}

}  // namespace

Result<std::vector<Point>> fill_gaps(std::vector<Point> points, const Photos& photos) {
  std::vector<Sketch> sketches(photos.count());
  const auto sketch_photo = [&](size_t i) -> Result<> {
    sketches[i] = Sketch(TRY(photos.find(i))->full, points);
    return {};
  };
  TRY(torvane::parallel_for(sketches.size(), {}, sketch_photo, photos.threads()));
  const size_t given = points.size();
  for (Sketch& sketch : sketches) {
    // What was found in the photos before may fill its gaps, too.
    for (const Point& point : std::span(points).subspan(given))
      sketch.note(std::to_array(point.position));
    const std::vector<size_t> gaps = sketch.gaps();
    std::vector<std::optional<Point>> found(gaps.size());
    in_parallel(gaps.size(), [&](size_t i) {
      const auto sights = sketch.look_at(gaps[i]);
      if (!sights.empty()) found[i] = find_point(sights, sketch.depth_near(gaps[i]), sketches);
    });
    for (const auto& point : found)
      if (point) points.push_back(*point);
  }
  return points;
}

}  // namespace trainer
