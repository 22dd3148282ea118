#include "model.h"

#include <array>
#include <cstdint>
#include <fstream>
#include <map>
#include <stdexcept>
#include <vector>

namespace colmap {
namespace {

constexpr int32_t kCameraSensor = 0;

template <class T>
T take(std::istream& file) {
  T value{};
  file.read(reinterpret_cast<char*>(&value), sizeof value);
  if (!file) throw std::runtime_error("a model file ends too early");
  return value;
}

template <class... Ts>
void put(std::ostream& file, Ts... values) {
  (file.write(reinterpret_cast<const char*>(&values), sizeof values), ...);
}

struct Frame {
  std::array<double, 7> pose;  // rotation as a quaternion, w first, then the translation
  uint32_t camera;
};

std::map<uint32_t, Frame> frames_of_images(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  std::map<uint32_t, Frame> frames;
  for (auto count = take<uint64_t>(file); count > 0; --count) {
    const auto id = take<uint32_t>(file);
    frames[id].pose = take<std::array<double, 7>>(file);
    frames[id].camera = take<uint32_t>(file);
    while (take<char>(file) != '\0') {
    }
    constexpr int kPointSize = 2 * sizeof(double) + sizeof(uint64_t);
    file.seekg(static_cast<std::streamoff>(take<uint64_t>(file)) * kPointSize, std::ios::cur);
  }
  return frames;
}

std::vector<uint32_t> cameras(const std::filesystem::path& path) {
  constexpr int kParameters[] = {3, 4, 4, 5, 8, 8, 12, 5, 4, 5, 12};  // by camera model
  std::ifstream file(path, std::ios::binary);
  std::vector<uint32_t> ids;
  for (auto count = take<uint64_t>(file); count > 0; --count) {
    ids.push_back(take<uint32_t>(file));
    const auto model = take<uint32_t>(file);
    if (model >= std::size(kParameters)) throw std::runtime_error("an unknown camera model");
    constexpr int kDimensions = 2 * sizeof(uint64_t);
    file.seekg(kDimensions + kParameters[model] * sizeof(double), std::ios::cur);
  }
  return ids;
}

void close(std::ofstream& file, const std::filesystem::path& path) {
  file.close();
  if (file.fail()) throw std::runtime_error("cannot write " + path.string());
}

}  // namespace

void complete_model(const std::filesystem::path& folder) {
  if (!exists(folder / "cameras.bin") || !exists(folder / "images.bin")) return;
  remove(folder / "project.ini");  // options of 3.8

  const std::vector<uint32_t> ids = cameras(folder / "cameras.bin");
  std::ofstream rigs(folder / "rigs.bin", std::ios::binary);
  put(rigs, uint64_t{ids.size()});
  for (const uint32_t id : ids) put(rigs, id, uint32_t{1}, kCameraSensor, id);
  close(rigs, folder / "rigs.bin");

  const std::map<uint32_t, Frame> images = frames_of_images(folder / "images.bin");
  std::ofstream frames(folder / "frames.bin", std::ios::binary);
  put(frames, uint64_t{images.size()});
  for (const auto& [id, frame] : images)
    put(frames, id, frame.camera, frame.pose, uint32_t{1}, kCameraSensor, frame.camera,
        uint64_t{id});
  close(frames, folder / "frames.bin");
}

}  // namespace colmap
