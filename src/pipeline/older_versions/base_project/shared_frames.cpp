#include "pipeline/older_versions/base_project/shared_frames.h"

#include <set>

#include "media/accepted_files.h"
#include "media/pictures/image_projection.h"
#include "pipeline/state/work_paths.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapCameraRecord;
using reconstruction::ColmapDatabase;
using reconstruction::imported_colmap_validation_error;

Result<> check_frames(const std::vector<Path>& frames, const ColmapCameraRecord& camera,
                      const CancelToken& cancel) {
  for (const auto& frame : TRY(media::scan_image_headers_parallel(frames, cancel)))
    if (frame.has_alpha || frame.gpano_full_erp || frame.unsupported_panorama_metadata ||
        frame.exif_orientation != 1 || frame.stored_size.width != camera.width ||
        frame.stored_size.height != camera.height)
      return imported_colmap_validation_error(
          "legacy frame projection, alpha, orientation, or size is incompatible");
  return {};
}

// It has one camera, and features of every frame.
Result<> check_images(const ColmapDatabase& database, const std::vector<Path>& frames) {
  auto cameras = TRY(database.query("SELECT COUNT(*) FROM cameras"));
  if (!TRY(cameras.next()) || TRY(cameras.number<uint64_t>(0)) != 1)
    return imported_colmap_validation_error("legacy COLMAP database does not contain one camera");
  std::set<std::string, std::less<>> missing;
  for (const Path& frame : frames) missing.insert(frame.filename());
  auto image = TRY(database.query(
      "SELECT name FROM images JOIN keypoints USING(image_id) JOIN descriptors USING(image_id)"));
  while (TRY(image.next())) {
    const auto frame = missing.find(TRY(image.text(0)));
    if (frame == missing.end())
      return imported_colmap_validation_error("legacy database image identity differs from frames");
    missing.erase(frame);
  }
  if (missing.empty()) return {};
  return imported_colmap_validation_error("legacy frames, database, and sparse model do not match");
}

}  // namespace

Result<std::string> validate_legacy_frame_set(const project::ProjectPaths& paths,
                                              const Path& sparse_model, uint64_t frame_count,
                                              const CancelToken& cancel) {
  const auto model = TRY(reconstruction::load_validated_sparse_model(sparse_model));
  if (model.cameras.size() != 1 || model.cameras[0].is_equirectangular())
    return imported_colmap_validation_error("legacy shared frames require one ordinary camera");
  const std::vector<Path> frames = TRY(media::read_dir_sorted(paths.frames_dir));
  if (frames.size() != frame_count)
    return imported_colmap_validation_error("legacy frame count differs from checkpoint");
  TRY(check_frames(frames, model.cameras[0], cancel));

  const Path database_file = database_path(paths);
  const auto database = TRY(ColmapDatabase::open_immutable(database_file));
  TRY(check_images(database, frames));
  TRY(check_sparse_model_against_database(database, model, reconstruction::DatabaseUse::kMoreImages,
                                          cancel));

  Sha256 identity;
  const auto add = [&](std::string_view role, const Path& file) {
    return reconstruction::hash_legacy_identity_input(identity, role, file.filename().native(),
                                                      file, cancel);
  };
  for (const Path& frame : frames) TRY(add("frame", frame));
  TRY(add("database", database_file));
  for (const Path& file : TRY(reconstruction::locate_colmap_model_files(sparse_model)))
    TRY(add("model", file));
  return identity.hex();
}

}  // namespace torvane::pipeline
