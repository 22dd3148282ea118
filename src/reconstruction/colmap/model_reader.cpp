#include "reconstruction/colmap/model_reader.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "reconstruction/colmap/file_readers.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {
namespace {

constexpr uint64_t kMostCameras = 100000;
constexpr size_t kPointSize = 51;  // without its track

// These are read as they lie in the file.
static_assert(sizeof(ColmapObservation) == 24 && sizeof(ColmapTrackElement) == 8);

bool is_binary(const Path& model, const char* name, ModelForm form) {
  return form == ModelForm::kBinary ||
         (form == ModelForm::kEither && platform::is_file(model / (std::string(name) + ".bin")));
}

// The next number of a record, or of a line.
template <class T>
void take(const char*& place, T& value) {
  std::memcpy(&value, place, sizeof value);
  place += sizeof value;
}
template <class T>
bool parse(std::string_view word, T& value) {
  const auto number = parse_number<T>(word);
  value = number.value_or(T());
  return number.has_value();
}
template <class T, size_t N>
bool parse(std::span<const std::string_view> words, std::array<T, N>& values) {
  for (size_t i = 0; i < N; ++i)
    if (!parse(words[i], values[i])) return false;
  return true;
}

// ---- Cameras

Result<std::vector<ColmapCameraRecord>> read_binary_cameras(const Path& path) {
  BinaryReader file = TRY(BinaryReader::open(path));
  const auto count = TRY(file.take_number<uint64_t>());
  if (count == 0 || count > kMostCameras) return damaged("Invalid COLMAP camera count");
  std::vector<ColmapCameraRecord> cameras;
  while (cameras.size() < count) {
    const char* head = TRY(file.take(24));
    ColmapCameraRecord camera;
    int32_t model = 0;
    take(head, camera.camera_id);
    take(head, model);
    take(head, camera.width);
    take(head, camera.height);
    const CameraModelLayout* layout = find_camera_model(model);
    if (!layout) return damaged(fmt::format("原项目使用了暂不支持的相机模型编号 {}", model));
    camera.model_id = layout->id;
    TRY(file.take_list(layout->param_count, camera.params));
    cameras.push_back(std::move(camera));
  }
  return cameras;
}

Result<ColmapCameraRecord> parse_camera(std::string_view line) {
  const auto parts = words(line);
  if (parts.size() < 5) return damaged("COLMAP cameras.txt 内容不完整");
  const CameraModelLayout* layout = find_camera_model(parts[1]);
  if (!layout) return damaged(fmt::format("原项目使用了暂不支持的相机模型 {}", parts[1]));
  if (parts.size() != 4 + layout->param_count)
    return damaged(fmt::format("COLMAP cameras.txt 的 {} 相机参数数量无效", layout->name));

  ColmapCameraRecord camera = {.model_id = layout->id};
  camera.params.resize(layout->param_count);
  for (size_t i = 0; i < camera.params.size(); ++i)
    if (!parse(parts[4 + i], camera.params[i])) return damaged("COLMAP 相机参数无效");
  if (!parse(parts[0], camera.camera_id)) return damaged("COLMAP 相机 ID 无效");
  if (!parse(parts[2], camera.width)) return damaged("COLMAP 相机宽度无效");
  if (!parse(parts[3], camera.height)) return damaged("COLMAP 相机高度无效");
  return camera;
}

Result<std::vector<ColmapCameraRecord>> read_text_cameras(const Path& path) {
  LineReader file = TRY(LineReader::open(path));
  std::vector<ColmapCameraRecord> cameras;
  while (const auto line = TRY(file.next_record())) {
    cameras.push_back(TRY(parse_camera(*line)));
    if (cameras.size() > kMostCameras) break;
  }
  if (cameras.empty() || cameras.size() > kMostCameras)
    return damaged("Invalid COLMAP camera count");
  return cameras;
}

// ---- Images

using ImageStep = std::function<Result<>(ColmapImage&)>;

// What is said of a damaged file depends on what it is read for.
struct ImageTexts {
  size_t longest_name;
  const char *long_name, *name_encoding, *truncated, *short_line, *image_id, *camera_id;
};
constexpr ImageTexts kListTexts = {.longest_name = 32768,
                                   .long_name = "COLMAP 图像名称异常过长",
                                   .name_encoding = "COLMAP 图像名称不是有效 UTF-8",
                                   .truncated = "COLMAP 模型文件提前结束，内容可能已损坏",
                                   .short_line = "COLMAP images.txt 内容不完整",
                                   .image_id = "COLMAP 图像 ID 无效",
                                   .camera_id = "COLMAP 图像相机 ID 无效"};
constexpr ImageTexts kPoseTexts = {.longest_name = 4096,
                                   .long_name = "Invalid image name",
                                   .name_encoding = "Non UTF-8 image name",
                                   .truncated = "Truncated images.bin",
                                   .short_line = "Invalid COLMAP image pose",
                                   .image_id = "Invalid image id",
                                   .camera_id = "Invalid camera id"};

Result<> read_binary_images(const Path& path, Observations observations, const ImageTexts& texts,
                            const ImageStep& step) {
  BinaryReader file = TRY(BinaryReader::open(path));
  const auto count = TRY(file.take_number<uint64_t>());
  if (!file.check_count(count, kLeastImageSize)) return damaged(texts.truncated);
  ColmapImage image;
  for (uint64_t i = 0; i < count; ++i) {
    const char* head = TRY(file.take(64));
    take(head, image.image_id);
    take(head, image.rotation);
    take(head, image.translation);
    take(head, image.camera_id);
    auto name = TRY(file.take_text(texts.longest_name));
    if (!name) return damaged(texts.long_name);
    if (!is_utf8(*name)) return damaged(texts.name_encoding);
    image.name = *std::move(name);
    const auto points = TRY(file.take_number<uint64_t>());
    if (!file.check_count(points, sizeof(ColmapObservation))) return damaged(texts.truncated);
    if (observations == Observations::kRead)
      TRY(file.take_list(points, image.observations));
    else
      TRY(file.skip(points * sizeof(ColmapObservation)));
    TRY(step(image));
  }
  if (observations == Observations::kRead && file.left() > 0)
    return damaged("images.bin goes on after the last image");
  return {};
}

Result<> parse_image(std::string_view line, const ImageTexts& texts, ColmapImage& image) {
  const auto parts = words(line);
  if (parts.size() < 10) return damaged(texts.short_line);
  if (!parse(parts[0], image.image_id)) return damaged(texts.image_id);
  if (!parse(parts[8], image.camera_id)) return damaged(texts.camera_id);
  const std::span<const std::string_view> pose(parts.begin() + 1, 7);
  if (!parse(pose, image.rotation) || !parse(pose.subspan(4), image.translation))
    return damaged("Invalid COLMAP pose");
  image.name = join(std::span(parts).subspan(9), " ");
  if (!is_utf8(image.name)) return damaged(texts.name_encoding);
  return {};
}

Result<> parse_observations(std::string_view line, std::vector<ColmapObservation>& observations) {
  const auto parts = words(line);
  observations.resize(parts.size() / 3);
  bool valid = parts.size() % 3 == 0;
  for (size_t i = 0; i < observations.size() && valid; ++i) {
    ColmapObservation& point = observations[i];
    const std::string_view id = parts[3 * i + 2];
    valid = parse(parts[3 * i], point.x) && parse(parts[3 * i + 1], point.y) &&
            (id == "-1" || parse(id, point.point3d_id));
    if (id == "-1") point.point3d_id = ColmapObservation::kNoPoint;
  }
  if (!valid) return damaged("invalid observations in images.txt");
  return {};
}

Result<> read_text_images(const Path& path, Observations observations, const ImageTexts& texts,
                          const ImageStep& step) {
  LineReader file = TRY(LineReader::open(path));
  ColmapImage image;
  while (const auto line = TRY(file.next_record())) {
    TRY(parse_image(*line, texts, image));
    // The line after an image's holds its observations, also when it is empty.
    auto points = TRY(file.next());
    if (observations == Observations::kRead) {
      if (!points) return damaged("images.txt ends before an image's observations");
      TRY(parse_observations(*points, image.observations));
    } else {
      while (points && trim(*points).starts_with('#')) points = TRY(file.next());
    }
    TRY(step(image));
  }
  return {};
}

// ---- Points

using PointStep = std::function<Result<>(ColmapPoint3D&)>;

Result<> read_binary_points(const Path& path, const PointStep& step) {
  BinaryReader file = TRY(BinaryReader::open(path));
  const auto count = TRY(file.take_number<uint64_t>());
  TRY(file.check_count(count, kPointSize));
  ColmapPoint3D point;
  for (uint64_t i = 0; i < count; ++i) {
    const char* head = TRY(file.take(kPointSize));
    uint64_t track_size = 0;
    take(head, point.point3d_id);
    take(head, point.position);
    take(head, point.color);
    take(head, point.error);
    take(head, track_size);
    TRY(file.take_list(track_size, point.track));
    TRY(step(point));
  }
  if (file.left() > 0) return damaged("points3D.bin goes on after the last point");
  return {};
}

Result<> parse_point(std::string_view line, ColmapPoint3D& point) {
  const auto parts = words(line);
  const std::span<const std::string_view> values(parts);
  bool valid = parts.size() >= 8 && parts.size() % 2 == 0 && parse(parts[0], point.point3d_id) &&
               parse(values.subspan(1), point.position) && parse(values.subspan(4), point.color) &&
               parse(parts[7], point.error);
  if (valid) point.track.resize(parts.size() / 2 - 4);
  for (size_t i = 0; valid && i < point.track.size(); ++i)
    valid = parse(parts[8 + 2 * i], point.track[i].image_id) &&
            parse(parts[9 + 2 * i], point.track[i].point2d_index);
  if (!valid) return damaged("invalid point in points3D.txt");
  return {};
}

Result<> read_text_points(const Path& path, const PointStep& step) {
  LineReader file = TRY(LineReader::open(path));
  ColmapPoint3D point;
  while (const auto line = TRY(file.next_record())) {
    TRY(parse_point(*line, point));
    TRY(step(point));
  }
  return {};
}

Result<> read_images(const Path& model, ModelForm form, Observations observations,
                     const ImageTexts& texts, const ImageStep& step) {
  return is_binary(model, "images", form)
             ? read_binary_images(model / "images.bin", observations, texts, step)
             : read_text_images(model / "images.txt", observations, texts, step);
}

}  // namespace

Result<std::vector<ColmapCameraRecord>> read_colmap_cameras(const Path& model, ModelForm form) {
  auto cameras = TRY(is_binary(model, "cameras", form) ? read_binary_cameras(model / "cameras.bin")
                                                       : read_text_cameras(model / "cameras.txt"));
  TRY(validate_colmap_cameras(cameras));
  return cameras;
}

Result<ColmapCameraRecord> require_single_shared_camera(const Path& model) {
  auto cameras = TRY(read_colmap_cameras(model));
  if (cameras.size() != 1)
    return fail(fmt::format("高清补拍要求原项目只使用一台共享相机，当前模型包含 {} 台相机",
                            cameras.size()));
  return std::move(cameras.front());
}

Result<std::vector<ColmapImage>> read_colmap_images(const Path& model) {
  std::vector<ColmapImage> images;
  TRY(for_each_colmap_image(model, Observations::kSkip, [&](ColmapImage& image) -> Result<> {
    images.push_back(std::move(image));
    return {};
  }));
  return images;
}

Result<std::vector<ColmapImage>> read_colmap_image_poses(const Path& model) {
  const bool binary = is_binary(model, "images", ModelForm::kEither);
  std::vector<ColmapImage> images;
  const auto keep = [&](ColmapImage& image) -> Result<> {
    if (images.size() == 1'000'000) return damaged("Too many panorama poses");
    if (image.name.find_first_of("/\\") != std::string::npos || image.name == "..")
      return damaged("Invalid panorama image path");
    if (!all_finite(image.rotation) || !all_finite(image.translation))
      return damaged(binary ? "Invalid panorama pose" : "Non-finite COLMAP pose");
    double length = 0;
    for (double part : image.rotation) length += part * part;
    // Programs other than COLMAP write text with few digits.
    if (binary && std::abs(length - 1) > 1e-5) return damaged("Invalid panorama pose");
    images.push_back(std::move(image));
    return {};
  };
  TRY(read_images(model, ModelForm::kEither, Observations::kSkip, kPoseTexts, keep));
  std::ranges::stable_sort(images, {}, &ColmapImage::name);
  return images;
}

Result<ColmapSparseModel> read_colmap_sparse_model(const Path& model, ModelForm form) {
  ColmapSparseModel result = {.cameras = TRY(read_colmap_cameras(model, form))};
  const auto keep = [](auto& list) {
    return [&list](auto& item) -> Result<> {
      list.push_back(std::move(item));
      return {};
    };
  };
  const auto read_lists = [&]() -> Result<> {
    TRY(for_each_colmap_image(model, Observations::kRead, keep(result.images), form));
    return for_each_colmap_point(model, keep(result.points), form);
  };
  const Result<> read = read_lists();
  if (!read && read.error().kind() == Error::Kind::kDamaged)
    return imported_colmap_validation_error(read.error().detail());
  TRY(read);
  return result;
}

Result<> for_each_colmap_image(const Path& model, Observations observations,
                               const std::function<Result<>(ColmapImage&)>& step, ModelForm form) {
  return read_images(model, form, observations, kListTexts, step);
}

Result<> for_each_colmap_point(const Path& model,
                               const std::function<Result<>(ColmapPoint3D&)>& step,
                               ModelForm form) {
  return is_binary(model, "points3D", form) ? read_binary_points(model / "points3D.bin", step)
                                            : read_text_points(model / "points3D.txt", step);
}

Result<uint64_t> read_colmap_count_header(const Path& file) {
  return TRY(BinaryReader::open(file)).take_number<uint64_t>();
}

}  // namespace torvane::reconstruction
