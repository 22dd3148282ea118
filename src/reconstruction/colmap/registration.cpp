#include "reconstruction/colmap/registration.h"

#include "media/image_listing.h"
#include "platform/files.h"
#include "presets/current_config.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::reconstruction {

Result<SparseRegistration> check_sparse_registration(const Path& model, uint64_t expected_images) {
  for (const char* name : kBinaryModelFiles) {
    const Path file = model / name;
    const auto status = platform::file_status(file);
    if (!status && !status.error().is_not_found()) return fail(status.error());
    if (!status || status->size <= 8) return fail("稀疏重建输出不完整：" + shown(file));
  }
  SparseRegistration result;
  result.expected_images = expected_images;
  result.registered_images = TRY(read_colmap_count_header(model / "images.bin"));
  result.points3d = TRY(read_colmap_count_header(model / "points3D.bin"));
  if (result.expected_images == 0 || result.registered_images == 0 || result.points3d == 0)
    return fail("稀疏重建没有可用的注册图像或三维点");
  result.ratio = static_cast<double>(result.registered_images) / expected_images;
  result.below_minimum =
      result.ratio < presets::current_pipeline_config()->shared.minimum_registration_ratio;
  return result;
}

Result<SparseRegistration> validate_sparse_model_for_images(const Path& model, const Path& images) {
  return check_sparse_registration(model, TRY(media::read_dir_sorted(images)).size());
}

}  // namespace torvane::reconstruction
