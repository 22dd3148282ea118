#include "model.h"

#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <vector>

#include "model_file.h"

namespace colmap {
namespace {

using torvane::fail;
using torvane::Path;
using torvane::Result;
using Vector = std::array<double, 3>;

constexpr int32_t kCameraSensor = 0;

struct Pose {
  std::array<double, 4> rotation;  // w, x, y, z
  Vector translation;

  Vector turned(const Vector& v) const {
    const auto [w, x, y, z] = rotation;
    const Vector cross = {2 * (y * v[2] - z * v[1]), 2 * (z * v[0] - x * v[2]),
                          2 * (x * v[1] - y * v[0])};
    return {v[0] + w * cross[0] + y * cross[2] - z * cross[1],
            v[1] + w * cross[1] + z * cross[0] - x * cross[2],
            v[2] + w * cross[2] + x * cross[1] - y * cross[0]};
  }
  // Where the camera stands.
  Vector centre() const {
    const Pose back{{rotation[0], -rotation[1], -rotation[2], -rotation[3]}, {}};
    const Vector v = back.turned(translation);
    return {-v[0], -v[1], -v[2]};
  }
};

struct Image {
  size_t pose_place;
  Pose pose;
  uint32_t camera;
};
using Images = std::map<uint32_t, Image>;

Result<Images> read_images(ModelFile& file) {
  Images images;
  for (auto count = file.take<uint64_t>(); count > 0 && file.complete(); --count) {
    Image& image = images[file.take<uint32_t>()];
    image.pose_place = file.place();
    image.pose = file.take<Pose>();
    image.camera = file.take<uint32_t>();
    while (file.take<char>() != '\0') {
    }
    constexpr size_t kObservation = 2 * sizeof(double) + sizeof(uint64_t);
    file.skip(file.take<uint64_t>(), kObservation);
  }
  if (!file.complete()) return fail("the model's images end too early");
  return images;
}

Result<std::vector<uint32_t>> read_camera_ids(ModelFile file) {
  constexpr int kParameters[] = {3, 4, 4, 5, 8, 8, 12, 5, 4, 5, 12};  // by camera model
  std::vector<uint32_t> ids;
  for (auto count = file.take<uint64_t>(); count > 0 && file.complete(); --count) {
    ids.push_back(file.take<uint32_t>());
    const auto model = file.take<uint32_t>();
    if (model >= std::size(kParameters)) return fail("the model has a camera of an unknown kind");
    file.skip(2, sizeof(uint64_t));  // width and height
    file.skip(kParameters[model], sizeof(double));
  }
  if (!file.complete()) return fail("the model's cameras end too early");
  return ids;
}

// New place = scale * old place + shift.
struct Move {
  double scale = 1;
  Vector shift;

  Vector undone(const Vector& place) const {
    return {(place[0] - shift[0]) / scale, (place[1] - shift[1]) / scale,
            (place[2] - shift[2]) / scale};
  }
};

double distance(const Vector& a, const Vector& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

Result<Move> find_move(const Images& before, const Images& after) {
  for (const auto& [id, image] : before)
    if (!after.contains(id)) return fail("an image of the first model is gone");
  if (before.empty()) return fail("the model to extend has no images");
  const Vector from = before.begin()->second.pose.centre();
  const Vector to = after.at(before.begin()->first).pose.centre();
  double farthest = 0;
  Move move;
  for (const auto& [id, image] : before)
    if (const double length = distance(image.pose.centre(), from); length > farthest) {
      farthest = length;
      move.scale = distance(after.at(id).pose.centre(), to) / length;
    }
  for (int i = 0; i < 3; ++i) move.shift[i] = to[i] - move.scale * from[i];
  return move;
}

Result<> put_back_points(const Path& path, const Move& move) {
  auto file = TRY(ModelFile::read(path));
  for (auto count = file.take<uint64_t>(); count > 0 && file.complete(); --count) {
    file.skip(1, sizeof(uint64_t));  // its number
    const size_t place = file.place();
    const auto moved = file.take<Vector>();
    if (file.complete()) file.replace(place, move.undone(moved));
    file.skip(1, 3 + sizeof(double));  // colour and error
    constexpr size_t kTrackElement = 2 * sizeof(uint32_t);
    file.skip(file.take<uint64_t>(), kTrackElement);
  }
  if (!file.complete()) return fail("the model's points end too early");
  return file.write(path);
}

}  // namespace

Result<> complete_model(const Path& folder) {
  if (!exists(folder / "cameras.bin") || !exists(folder / "images.bin")) return {};
  remove(folder / "project.ini");  // options of 3.8

  const auto cameras = TRY(read_camera_ids(TRY(ModelFile::read(folder / "cameras.bin"))));
  ModelFile rigs;
  rigs.append(uint64_t{cameras.size()});
  for (const uint32_t id : cameras) rigs.append(id, uint32_t{1}, kCameraSensor, id);
  TRY(rigs.write(folder / "rigs.bin"));

  auto file = TRY(ModelFile::read(folder / "images.bin"));
  const Images images = TRY(read_images(file));
  ModelFile frames;
  frames.append(uint64_t{images.size()});
  for (const auto& [id, image] : images)
    frames.append(id, image.camera, image.pose, uint32_t{1}, kCameraSensor, image.camera,
                  uint64_t{id});
  return frames.write(folder / "frames.bin");
}

Result<> put_back(const Path& extended, const Path& first) {
  auto first_file = TRY(ModelFile::read(first / "images.bin"));
  auto file = TRY(ModelFile::read(extended / "images.bin"));
  const Images before = TRY(read_images(first_file)), after = TRY(read_images(file));
  const Move move = TRY(find_move(before, after));

  for (const auto& [id, image] : after) {
    Pose pose = image.pose;
    if (const auto fixed = before.find(id); fixed != before.end()) {
      pose = fixed->second.pose;
    } else {
      const Vector centre = move.undone(pose.centre());
      pose.translation = pose.turned({-centre[0], -centre[1], -centre[2]});
    }
    file.replace(image.pose_place, pose);
  }
  TRY(file.write(extended / "images.bin"));
  return put_back_points(extended / "points3D.bin", move);
}

}  // namespace colmap
