#include "pipeline/older_versions/base_project/imported_reconstruction.h"

#include <set>

#include "base/failure_name.h"
#include "base/sqlite_retry.h"
#include "media/pictures/image_projection.h"
#include "platform/files.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapCameraRecord;
using reconstruction::ColmapDatabase;
using reconstruction::ColmapImage;
using reconstruction::ColmapRows;

// Says where it was, so that the user can put it back.
Result<> require(const std::optional<Path>& place, bool (*is_there)(const Path&),
                 std::string_view sentence) {
  if (place && is_there(*place)) return {};
  const Error missing = Error::message(std::string(sentence));
  return fail(place ? missing.about(*place) : missing);
}

Result<> check_places(const project::ImportedColmapProvenance& colmap) {
  TRY(require(colmap.database_path, platform::is_file, "外部 COLMAP 项目缺少 database.db"));
  TRY(require(colmap.images_path, platform::is_folder, "外部 COLMAP 项目缺少原始图片"));
  return require(colmap.sparse_model_path, platform::is_folder, "外部 COLMAP 项目缺少稀疏模型");
}

Result<bool> is_same_camera(const ColmapRows& row, const ColmapCameraRecord& camera) {
  if (TRY(row.number<uint32_t>(0)) != camera.camera_id ||
      TRY(row.number<int32_t>(1)) != static_cast<int32_t>(camera.model_id) ||
      TRY(row.number<uint64_t>(2)) != camera.width || TRY(row.number<uint64_t>(3)) != camera.height)
    return false;
  const std::string_view bytes = row.values().bytes(4).value_or("");
  if (bytes.size() != camera.params.size() * sizeof(double)) return false;
  std::vector<double> params(camera.params.size());
  std::memcpy(params.data(), bytes.data(), bytes.size());
  return std::ranges::equal(params, camera.params, reconstruction::is_approximately_equal);
}

Result<bool> has_only_camera(const ColmapDatabase& database, const ColmapCameraRecord& camera) {
  auto row = TRY(database.query("SELECT camera_id, model, width, height, params FROM cameras"));
  return TRY(row.next()) && TRY(is_same_camera(row, camera)) && !TRY(row.next());
}

// By name, with the camera of each.
Result<std::map<std::string, uint32_t>> list_pictures(const ColmapDatabase& database) {
  std::map<std::string, uint32_t> pictures;
  auto row = TRY(database.query("SELECT name, camera_id FROM images"));
  while (TRY(row.next())) {
    std::string name(TRY(row.text(0)));
    pictures[std::move(name)] = TRY(row.number<uint32_t>(1));
  }
  return pictures;
}

std::unexpected<Error> unreadable_database_error(const Error& failure) {
  return fail(fmt::format("无法校验导入项目的 COLMAP 数据库：{}", failure.text()));
}

// The pictures that the database knows, which may be more than the model's.
Result<std::vector<std::string>> compare_with_database(const Path& path,
                                                       const ColmapCameraRecord& camera,
                                                       const std::vector<ColmapImage>& images) {
  const auto database = ColmapDatabase::open_immutable(path);
  if (!database) return unreadable_database_error(database.error());
  const auto same_camera = has_only_camera(*database, camera);
  const auto pictures = list_pictures(*database);
  if (!same_camera) return unreadable_database_error(same_camera.error());
  if (!pictures) return unreadable_database_error(pictures.error());
  if (!*same_camera) return fail("database.db 的相机记录与稀疏模型不一致");
  for (const ColmapImage& image : images) {
    const auto known = pictures->find(image.name);
    if (known == pictures->end() || known->second != image.camera_id)
      return fail("database.db 的图像名称或相机记录与稀疏模型不一致");
  }
  std::vector<std::string> names;
  for (const auto& [name, camera_id] : *pictures) {
    if (camera_id != camera.camera_id)
      return fail(FailureName::kIncompleteSource, "Source image has no camera");
    names.push_back(name);
  }
  return names;
}

Result<> check_pictures(const Path& folder, const std::vector<std::string>& names,
                        const ColmapCameraRecord& camera, const CancelToken& cancel) {
  const Path root = TRY(platform::real_path(folder));
  for (const std::string& name : names) {
    TRY(cancel.check());
    if (!platform::path_exists(root / name))
      return fail(fmt::format("原始图片目录缺少已注册图像：{}", name));
    const auto file = reconstruction::resolve_contained_file(root, name);
    if (!file) return fail(fmt::format("已注册图像路径无效：{}", name));
    const auto picture = media::read_image_projection_info(*file);
    if (!picture)
      return fail(fmt::format("无法读取已注册图像 {}：{}", name, picture.error().text()));
    if (picture->stored_size.width != camera.width || picture->stored_size.height != camera.height)
      return fail(fmt::format("已注册图像 {} 的尺寸与相机记录不一致", name));
    if (picture->exif_orientation != 1)
      return fail(FailureName::kIncompleteSource, "Source image/camera dimensions differ");
  }
  return {};
}

// Of pictures that aren't in the model, too: COLMAP matches the new ones with all.
Result<> check_features(const ColmapDatabase& database) {
  auto damaged = TRY(database.query(
      "SELECT 1 FROM images LEFT JOIN keypoints k USING(image_id)"
      " LEFT JOIN descriptors d USING(image_id)"
      " WHERE (k.cols IN (2,4,6) AND length(ifnull(k.data,''))=k.rows*k.cols*4 AND d.rows=k.rows"
      " AND d.cols=128 AND length(ifnull(d.data,''))=d.rows*128) IS NOT TRUE"));
  if (TRY(damaged.next())) return fail("Source feature rows are inconsistent");
  return {};
}

Result<> check_features_against_model(const Path& path, const Path& model,
                                      const CancelToken& cancel) {
  const auto scene = TRY(reconstruction::load_validated_sparse_model(model));
  const auto database = TRY(ColmapDatabase::open_immutable(path));
  const auto sound = database.check_integrity(cancel);
  TRY(cancel.check());
  if (!sound) return fail("Invalid source database");
  TRY(check_features(database));
  const auto same = check_sparse_model_against_database(
      database, scene, reconstruction::DatabaseUse::kMoreImages, cancel);
  if (same) return {};
  if (is_named(same.error(), FailureName::kOtherKeypoints))
    return fail("Source sparse observations differ from keypoints");
  const bool is_compared = is_named(same.error(), FailureName::kOtherDatabase);
  // Databases of COLMAP 3 know nothing of frames, and COLMAP 4 doesn't add them.
  if (!is_compared && means_unusable_file(same.error()))
    return fail("外部 COLMAP 数据不满足高清补拍条件");
  if (!is_compared) return same;
  return fail("Source database/model image identity differs");
}

}  // namespace

Result<std::vector<std::string>> check_imported_reconstruction(
    const project::ImportedColmapProvenance& colmap, const CancelToken& cancel) {
  TRY(check_places(colmap));
  const auto camera = TRY(reconstruction::require_single_shared_camera(colmap.sparse_model_path));
  if (camera.is_equirectangular()) return fail("全景项目暂不支持高清补拍。");
  const auto images = TRY(reconstruction::read_colmap_images(colmap.sparse_model_path));
  if (images.empty()) return fail("稀疏模型没有已注册图像");
  for (const ColmapImage& image : images)
    if (image.camera_id != camera.camera_id)
      return fail("外部项目包含多个相机，不能进行同相机增量补拍");
  auto names = TRY(compare_with_database(*colmap.database_path, camera, images));
  TRY(check_pictures(*colmap.images_path, names, camera, cancel));
  TRY(check_features_against_model(*colmap.database_path, colmap.sparse_model_path, cancel));
  return names;
}

}  // namespace torvane::pipeline
