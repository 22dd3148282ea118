#include "reconstruction/colmap/registration.h"

#include "base/failure_name.h"
#include "media/accepted_files.h"
#include "platform/files.h"
#include "presets/current_config.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::reconstruction {

bool SparseRegistration::below_minimum() const {
  return ratio() < presets::current_pipeline_config()->shared.minimum_registration_ratio;
}

Result<SparseRegistration> check_sparse_registration(const Path& model, uint64_t input_images) {
  for (const char* name : kBinaryModelFiles) {
    const Path file = model / name;
    const auto status = platform::file_status(file);
    if (!status && !status.error().is_not_found()) return fail(status.error());
    if (!status || status->size <= sizeof(uint64_t))
      return fail(
          named(FailureName::kNoUsableModel, Error::damaged("稀疏重建输出不完整：" + shown(file))));
  }
  SparseRegistration registration{.model = model, .input_images = input_images};
  registration.registered_images = TRY(read_colmap_count_header(model / "images.bin"));
  registration.points = TRY(read_colmap_count_header(model / "points3D.bin"));
  if (input_images == 0 || registration.registered_images == 0 || registration.points == 0)
    return no_usable_sparse_model_error();
  if (registration.registered_images > input_images)
    return damaged("COLMAP model contains more registered images than its input");
  TRY(load_validated_sparse_model(model));
  return registration;
}

Result<SparseRegistration> check_sparse_registration(const Path& model, const Path& images) {
  return check_sparse_registration(model, TRY(media::read_dir_sorted(images)).size());
}

std::unexpected<Error> no_usable_sparse_model_error() {
  return fail(
      named(FailureName::kNoUsableModel, Error::damaged("稀疏重建没有可用的注册图像或三维点")));
}

Result<std::set<std::string>> read_registered_names(const Path& model) {
  std::set<std::string> names;
  for (const ColmapImage& image : TRY(read_colmap_images(model))) names.insert(image.name);
  return names;
}

}  // namespace torvane::reconstruction
