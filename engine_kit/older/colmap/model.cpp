#include "model.h"

#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <map>
#include <vector>

#include "byte_reader.h"

namespace colmap {
namespace {

using kit::ByteReader;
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

Result<Images> read_images(ByteReader& file) {
  Images images;
  for (auto left = file.take_count(73); left > 0; --left) {
    Image& image = images[file.take<uint32_t>()];
    image.pose_place = file.position();
    image.pose = file.take<Pose>();
    image.camera = file.take<uint32_t>();
    file.take_text();                     // its name
    file.skip(file.take_count(24) * 24);  // its features
  }
  if (!file.good()) return fail("the model's images end too early");
  return images;
}

Result<std::vector<uint32_t>> read_camera_ids(ByteReader file) {
  constexpr int kParameters[] = {3, 4, 4, 5, 8, 8, 12, 5, 4, 5, 12};  // by camera model
  std::vector<uint32_t> ids;
  for (auto left = file.take_count(48); left > 0; --left) {
    ids.push_back(file.take<uint32_t>());
    const auto model = file.take<uint32_t>();
    if (model >= std::size(kParameters)) return fail("the model has a camera of an unknown kind");
    file.skip(2 * sizeof(uint64_t));  // width and height
    file.skip(kParameters[model] * sizeof(double));
  }
  if (!file.good()) return fail("the model's cameras end too early");
  return ids;
}

template <class... Ts>
void append(std::string& bytes, const Ts&... values) {
  (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
}

template <class T>
void replace(std::string& bytes, size_t place, const T& value) {
  std::memcpy(&bytes[place], &value, sizeof value);
}

Result<> write(const Path& path, const std::string& bytes) {
  std::ofstream file(path, std::ios::binary);
  file << bytes;
  file.close();
  if (file.fail()) return fail("cannot write " + torvane::shown(path));
  return {};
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
  auto file = TRY(ByteReader::open(path));
  std::string bytes = file.bytes();
  for (auto left = file.take_count(51); left > 0; --left) {
    file.take<uint64_t>();  // its number
    const size_t place = file.position();
    const auto moved = file.take<Vector>();
    if (file.good()) replace(bytes, place, move.undone(moved));
    file.skip(3 + sizeof(double));      // colour and error
    file.skip(file.take_count(8) * 8);  // track
  }
  if (!file.good()) return fail("the model's points end too early");
  return write(path, bytes);
}

}  // namespace

Result<> complete_model(const Path& folder) {
  std::error_code error;
  if (!exists(folder / "images.bin", error)) return {};
  remove(folder / "project.ini", error);  // options of 3.8

  const auto cameras = TRY(read_camera_ids(TRY(ByteReader::open(folder / "cameras.bin"))));
  std::string rigs;
  append(rigs, uint64_t{cameras.size()});
  for (const uint32_t id : cameras) append(rigs, id, uint32_t{1}, kCameraSensor, id);
  TRY(write(folder / "rigs.bin", rigs));

  auto file = TRY(ByteReader::open(folder / "images.bin"));
  const Images images = TRY(read_images(file));
  std::string frames;
  append(frames, uint64_t{images.size()});
  for (const auto& [id, image] : images)
    append(frames, id, image.camera, image.pose, uint32_t{1}, kCameraSensor, image.camera,
           uint64_t{id});
  return write(folder / "frames.bin", frames);
}

Result<> put_back(const Path& extended, const Path& first) {
  auto first_file = TRY(ByteReader::open(first / "images.bin"));
  auto file = TRY(ByteReader::open(extended / "images.bin"));
  const Images before = TRY(read_images(first_file)), after = TRY(read_images(file));
  const Move move = TRY(find_move(before, after));

  std::string bytes = file.bytes();
  for (const auto& [id, image] : after) {
    Pose pose = image.pose;
    if (const auto fixed = before.find(id); fixed != before.end()) {
      pose = fixed->second.pose;
    } else {
      const Vector centre = move.undone(pose.centre());
      pose.translation = pose.turned({-centre[0], -centre[1], -centre[2]});
    }
    replace(bytes, image.pose_place, pose);
  }
  TRY(write(extended / "images.bin", bytes));
  return put_back_points(extended / "points3D.bin", move);
}

}  // namespace colmap
