#include "pipeline/older_versions/saved_work.h"

#include <ranges>
#include <set>

#include "media/pictures/image_projection.h"
#include "pipeline/state/work_paths.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/mapping/feature_database.h"

namespace torvane::pipeline {
namespace {

using media::PictureSize;
using reconstruction::ColmapDatabase;
using PictureSizes = std::map<std::string, PictureSize, std::less<>>;

Result<PictureSizes> read_camera_sizes(const ColmapDatabase& database) {
  PictureSizes sizes;
  auto row =
      TRY(database.query("SELECT name,width,height FROM images JOIN cameras USING(camera_id)"));
  while (TRY(row.next())) {
    const auto width = TRY(row.number<uint32_t>(1)), height = TRY(row.number<uint32_t>(2));
    sizes.emplace(TRY(row.text(0)), PictureSize{width, height});
  }
  return sizes;
}

Result<> check_sizes(const Path& folder, const PictureSizes& sizes, const CancelToken& cancel) {
  std::vector<Path> files;
  for (const auto& [name, size] : sizes)
    files.push_back(TRY(reconstruction::resolve_contained_file(folder, name)));
  const auto pictures = TRY(media::scan_image_headers_parallel(files, cancel));
  auto picture = pictures.begin();
  for (const auto& [name, size] : sizes)
    if ((picture++)->stored_size != size)
      return fail(reconstruction::artifact_unavailable_error().error().with_context(
          "reason=picture size\nimage=" + name));
  return {};
}

}  // namespace

Result<> check_saved_features(const project::ProjectPaths& paths,
                              const std::vector<std::string>& names, const CancelToken& cancel) {
  const auto database = TRY(ColmapDatabase::open_immutable(database_path(paths)));
  TRY(database.check_integrity(cancel));
  const auto known = TRY(reconstruction::fingerprint_colmap_database(database, cancel));
  if (!std::ranges::equal(known.images_by_name | std::views::keys,
                          std::set(names.begin(), names.end())))
    return reconstruction::artifact_unavailable_error();
  const PictureSizes sizes = TRY(read_camera_sizes(database));
  TRY(check_sizes(paths.frames_dir, sizes, cancel));
  return check_sizes(paths.colmap_frames_dir, sizes, cancel);
}

Result<> check_saved_matches(const project::ProjectPaths& paths) {
  const auto totals = TRY(reconstruction::read_database_totals(database_path(paths)));
  if (totals.verified_matches > 0) return {};
  return reconstruction::artifact_unavailable_error();
}

Result<> check_saved_model(const project::ProjectPaths& paths, const Path& model,
                           const CancelToken& cancel) {
  const auto database = TRY(ColmapDatabase::open_immutable(database_path(paths)));
  return reconstruction::check_sparse_model_against_database(
      database, TRY(reconstruction::load_validated_sparse_model(model)),
      reconstruction::DatabaseUse::kFeatures, cancel);
}

}  // namespace torvane::pipeline
