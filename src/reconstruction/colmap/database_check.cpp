#include "reconstruction/colmap/database_check.h"

#include <cmath>
#include <set>
#include <unordered_map>

#include "base/failure_name.h"
#include "base/sqlite_retry.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {
namespace {

std::unexpected<Error> difference(FailureName name = FailureName::kOtherDatabase) {
  return fail(named(name, artifact_unavailable_error().error()));
}

// Goes through the tables once, whatever their indexes are.
class Comparison {
 public:
  Comparison(const ColmapDatabase& database, const ColmapSparseModel& model,
             const CancelToken& cancel)
      : database_(database), model_(model), cancel_(cancel) {
    for (const ColmapImage& image : model.images) images_.emplace(image.image_id, &image);
  }

  Result<> compare(DatabaseUse use) {
    TRY(compare_cameras());
    if (use == DatabaseUse::kCameras) return {};
    TRY(compare_images());
    TRY(compare_keypoints());
    if (use == DatabaseUse::kFeatures) return {};
    TRY(check_descriptors());
    return check_frames();
  }

 private:
  Result<> compare_cameras() {
    std::map<uint32_t, const ColmapCameraRecord*> missing;
    for (const ColmapCameraRecord& camera : model_.cameras)
      missing.emplace(camera.camera_id, &camera);
    auto row = TRY(database_.query("SELECT camera_id,model,width,height FROM cameras"));
    while (TRY(row.next())) {
      const auto found = missing.find(TRY(row.number<uint32_t>(0)));
      if (found == missing.end()) continue;
      const ColmapCameraRecord& camera = *found->second;
      if (TRY(row.number<int32_t>(1)) != static_cast<int32_t>(camera.model_id) ||
          TRY(row.number<uint64_t>(2)) != camera.width ||
          TRY(row.number<uint64_t>(3)) != camera.height)
        return difference();
      missing.erase(found);
    }
    if (!missing.empty()) return difference();
    return {};
  }

  // Calls the step with the rows of the model's images, and fails when one has none or several.
  // The first column is the image's id.
  Result<> each_image(std::string_view sql,
                      const std::function<Result<>(const ColmapImage&, const ColmapRows&)>& step) {
    auto row = TRY(database_.query(sql));
    std::set<uint32_t> seen;
    while (TRY(row.next())) {
      TRY(cancel_.check());
      const auto image = images_.find(TRY(row.number<uint32_t>(0)));
      if (image == images_.end()) continue;
      if (!seen.insert(image->first).second) return difference();
      TRY(step(*image->second, row));
    }
    for (const auto& [id, image] : images_)
      if (!seen.contains(id)) return difference();
    return {};
  }

  Result<> compare_images() {
    return each_image(
        "SELECT image_id,name,camera_id FROM images",
        [](const ColmapImage& image, const ColmapRows& row) -> Result<> {
          if (TRY(row.text(1)) != image.name || TRY(row.number<uint32_t>(2)) != image.camera_id)
            return difference();
          return {};
        });
  }

  Result<> compare_keypoints() {
    return each_image("SELECT image_id,rows,cols,data FROM keypoints",
                      [](const ColmapImage& image, const ColmapRows& row) -> Result<> {
                        if (!lie_where_seen(TRY(row.matrix(1, sizeof(float))), image))
                          return difference(FailureName::kOtherKeypoints);
                        return {};
                      });
  }

  static bool lie_where_seen(const DatabaseMatrix& keypoints, const ColmapImage& image) {
    if (keypoints.rows != image.observations.size() || !is_keypoint_width(keypoints.cols))
      return false;
    const char* place = keypoints.data.data();
    return std::ranges::all_of(image.observations, [&](const ColmapObservation& seen) {
      std::array<float, 2> keypoint;
      std::memcpy(keypoint.data(), place, sizeof keypoint);
      place += keypoints.cols * sizeof(float);
      return std::abs(keypoint[0] - seen.x) <= 0.001 && std::abs(keypoint[1] - seen.y) <= 0.001;
    });
  }

  Result<> check_descriptors() {
    return each_image("SELECT image_id,rows,cols,length(data) FROM descriptors",
                      [](const ColmapImage& image, const ColmapRows& row) -> Result<> {
                        const uint64_t count = image.observations.size();
                        if (TRY(row.number<uint64_t>(1)) != count ||
                            TRY(row.number<uint64_t>(2)) != 128 ||
                            row.values().integer(3).value_or(0) != int64_t(count) * 128)
                          return difference();
                        return {};
                      });
  }

  // An image has a frame of its own with the image's id, and a camera a rig with the camera's id.
  Result<> check_frames() {
    TRY(each_image("SELECT frame_id,data_id,sensor_id,sensor_type FROM frame_data",
                   [](const ColmapImage& image, const ColmapRows& row) -> Result<> {
                     if (TRY(row.number<uint32_t>(1)) != image.image_id ||
                         TRY(row.number<uint32_t>(2)) != image.camera_id ||
                         TRY(row.number<uint32_t>(3)) != 0)
                       return difference();
                     return {};
                   }));
    std::set<uint32_t> cameras;
    TRY(each_image("SELECT frame_id,rig_id FROM frames",
                   [&](const ColmapImage& image, const ColmapRows& row) -> Result<> {
                     if (TRY(row.number<uint32_t>(1)) != image.camera_id) return difference();
                     cameras.insert(image.camera_id);
                     return {};
                   }));

    std::set<uint32_t> missing = cameras;
    auto rig = TRY(database_.query("SELECT rig_id,ref_sensor_id,ref_sensor_type FROM rigs"));
    while (TRY(rig.next())) {
      const auto id = TRY(rig.number<uint32_t>(0));
      if (missing.erase(id) != 0 &&
          (TRY(rig.number<uint32_t>(1)) != id || TRY(rig.number<uint32_t>(2)) != 0))
        return difference();
    }
    if (!missing.empty()) return difference();
    rig = TRY(database_.query("SELECT rig_id FROM rig_sensors"));
    while (TRY(rig.next())) {
      const auto id = TRY(rig.number<uint32_t>(0));
      if (cameras.contains(id)) return difference();
    }
    return {};
  }

  const ColmapDatabase& database_;
  const ColmapSparseModel& model_;
  const CancelToken& cancel_;
  std::unordered_map<uint32_t, const ColmapImage*> images_;
};

}  // namespace

Result<> check_sparse_model_against_database(const ColmapDatabase& database,
                                             const ColmapSparseModel& model, DatabaseUse use,
                                             const CancelToken& cancel) {
  return Comparison(database, model, cancel).compare(use);
}

Result<bool> database_fits_imported_model(const Path& database, const ColmapSparseModel& model,
                                          const CancelToken& cancel) {
  const auto check = [&]() -> Result<> {
    const auto opened = TRY(ColmapDatabase::open_immutable(database));
    TRY(opened.check_integrity(cancel));
    return check_sparse_model_against_database(opened, model, DatabaseUse::kMoreImages, cancel);
  };
  const auto fits = check();
  if (!fits && !means_unusable_file(fits.error())) return fail(fits.error());
  return fits.has_value();
}

}  // namespace torvane::reconstruction
