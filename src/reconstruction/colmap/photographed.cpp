#include "reconstruction/colmap/photographed.h"

#include <numbers>
#include <unordered_map>

#include "base/log.h"
#include "json/record.h"
#include "media/accepted_files.h"
#include "media/pictures/image_projection.h"
#include "reconstruction/colmap/camera_centres.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::reconstruction {

JSON_RECORD(PhotoCamera, required("position", &PhotoCamera::position),
            required("forward", &PhotoCamera::forward));
JSON_RECORD(Photographed, required("up", &Photographed::up),
            required("first", &Photographed::first), required("cameras", &Photographed::cameras));

namespace {

constexpr size_t kMostCameras = 500;

struct Photo {
  ColmapImage image;
  uint8_t orientation = 1;  // EXIF's
  double shared = 0;        // how much of what it shows others show, too
};

Point sum(const Point& a, const Point& b, double times) {
  return {a[0] + times * b[0], a[1] + times * b[1], a[2] + times * b[2]};
}
Point unit(const Point& way) { return sum({}, way, 1 / std::sqrt(dot(way, way))); }

Matrix3 to_camera(const ColmapImage& image) {
  const auto& [w, x, y, z] = image.rotation;
  return to_matrix(normalized({x, y, z, w}));
}

HeldPhoto held(const Photo& photo) {
  const Matrix3 axes = to_camera(photo.image);
  const auto [x, y] = way_down(photo.orientation);
  const Point down = sum(sum({}, axes[0], x), axes[1], y);
  return {.right = cross(down, axes[2]), .down = down, .forward = axes[2]};
}

Result<std::vector<Photo>> read_photos(const Path& dataset) {
  std::vector<ColmapImage> images;
  TRY(for_each_colmap_image(dataset / "sparse/0", Observations::kSkip,
                            [&](ColmapImage& image) -> Result<> {
                              images.push_back(std::move(image));
                              return {};
                            }));
  std::ranges::sort(images, [](const ColmapImage& a, const ColmapImage& b) {
    return media::compare_natural(a.name, b.name) < 0;
  });
  std::vector<Photo> photos;
  const size_t wanted = std::min(images.size(), kMostCameras);
  for (size_t i = 0; i < wanted; ++i) {
    ColmapImage& image = images[i * images.size() / wanted];
    const auto file = resolve_contained_file(dataset / "images", image.name);
    if (!file) continue;
    const auto picture = media::read_image_projection_info(*file);
    photos.push_back({std::move(image), picture ? picture->exif_orientation : uint8_t{1}});
  }
  return photos;
}

// The faces of panoramas have no features of their own: there it is what lies before them.
Result<> count_shared(const Path& model, std::vector<Photo>& photos) {
  std::unordered_map<uint32_t, Photo*> by_id;
  for (Photo& photo : photos) by_id.emplace(photo.image.image_id, &photo);
  constexpr size_t kEnoughPoints = 20'000;
  std::vector<Point> points;
  TRY(for_each_colmap_point(model, [&](ColmapPoint3D& point) -> Result<> {
    for (const ColmapTrackElement& seen : point.track)
      if (const auto photo = by_id.find(seen.image_id); photo != by_id.end())
        photo->second->shared += static_cast<double>(point.track.size() - 1);
    if (points.size() < kEnoughPoints) points.push_back(point.position);
    return {};
  }));
  if (std::ranges::any_of(photos, [](const Photo& photo) { return photo.shared > 0; })) return {};
  for (Photo& photo : photos) {
    const Matrix3 axes = to_camera(photo.image);
    const Point eye = camera_centre(photo.image);
    photo.shared = static_cast<double>(std::ranges::count_if(points, [&](const Point& point) {
      const Point way = sum(point, eye, -1);
      const double depth = dot(way, axes[2]);
      return std::abs(dot(way, axes[0])) < depth && std::abs(dot(way, axes[1])) < depth;
    }));
  }
  return {};
}

Result<Photographed> read_photographed(const Path& dataset) {
  const Path model = dataset / "sparse/0";
  std::unordered_map<uint32_t, ColmapCameraRecord> lenses;
  for (ColmapCameraRecord& camera : TRY(read_colmap_cameras(model)))
    lenses.emplace(camera.camera_id, std::move(camera));
  std::vector<Photo> photos = TRY(read_photos(dataset));
  TRY(count_shared(model, photos));

  Photographed all;
  std::vector<HeldPhoto> ways;
  for (const Photo& photo : photos) {
    ways.push_back(held(photo));
    all.cameras.push_back({camera_centre(photo.image), ways.back().forward});
  }
  all.up = find_up(ways);
  // The window has no tilted views, and things show little of themselves from straight above.
  for (size_t i = 0; i < photos.size(); ++i) {
    const double roll = dot(ways[i].right, all.up), tilt = dot(ways[i].forward, all.up);
    photos[i].shared *= 2 - roll * roll - tilt * tilt;
  }
  std::ranges::stable_sort(photos, std::greater(), &Photo::shared);
  for (const Photo& photo : photos) {
    const auto lens = lenses.find(photo.image.camera_id);
    if (lens == lenses.end()) continue;
    if (auto view = view_from(photo.image, lens->second, photo.orientation)) {
      all.first = *std::move(view);
      return all;
    }
  }
  return damaged("No photo has a view");
}

}  // namespace

std::optional<Photographed> find_photographed(const Path& project) {
  auto found = read_photographed(project / "work/brush/dataset");
  if (found) return *std::move(found);
  log::debug("reconstruction::photographed", "No cameras of {}: {}", shown(project),
             found.error().text());
  return std::nullopt;
}

// Least squares, solved step by step. Each step trusts those less that were far from level in the
// one before, and those that look straight up or down, where nobody can tell how a camera is held.
Point find_up(std::span<const HeldPhoto> photos) {
  constexpr double kLevel = 0.1;  // as photos are held, in radians
  // How much up in the photos counts, for captures in which right is always the same.
  constexpr double kUsual = 0.001;

  Point up = {};
  for (const HeldPhoto& photo : photos) up = sum(sum(up, photo.down, -1), photo.forward, -0.5);
  if (!(dot(up, up) > 1e-12)) return {0, -1, 0};
  up = unit(up);
  double tolerance = 0.5;
  for (int step = 0; step < 60; ++step, tolerance = std::max(kLevel, 0.85 * tolerance)) {
    Matrix3 squares = {};
    Point down = {}, forward = {};
    double all = 0;
    for (const HeldPhoto& photo : photos) {
      const double roll = dot(photo.right, up) / tolerance, tilt = dot(photo.forward, up);
      const double weight = (1.05 - tilt * tilt) / ((1 + roll * roll) * (1 + roll * roll));
      for (size_t i = 0; i < 3; ++i)
        squares[i] = sum(squares[i], photo.right, weight * photo.right[i]);
      down = sum(down, photo.down, weight);
      forward = sum(forward, photo.forward, weight);
      all += weight;
    }
    down = sum({}, down, 1 / all);
    forward = sum({}, forward, 1 / all);
    // Photos that share no up and look the same way were taken from above.
    const double above = 1 - dot(down, down);
    for (size_t i = 0; i < 3; ++i) {
      squares[i] = sum({}, squares[i], 1 / all);
      squares[i][i] += 1.001 * kUsual;
      squares[i] = sum(squares[i], down, -kUsual * down[i]);
      squares[i] = sum(squares[i], forward, -kUsual * above * forward[i]);
    }
    // Towards the direction with the least squares, as by dividing by the matrix.
    up = unit({dot(cross(squares[1], squares[2]), up), dot(cross(squares[2], squares[0]), up),
               dot(cross(squares[0], squares[1]), up)});
  }
  return up;
}

}  // namespace torvane::reconstruction
