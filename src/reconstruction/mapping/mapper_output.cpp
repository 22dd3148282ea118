#include "reconstruction/mapping/mapper_output.h"

#include "base/numbers.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/model_selection.h"

namespace torvane::reconstruction {
namespace {

std::string described(const ColmapCameraRecord& camera) {
  return fmt::format("camera {}: {} {}x{}, parameters {}", camera.camera_id, camera.layout().name,
                     camera.width, camera.height, format_camera_params_csv(camera.params));
}

// Cameras that can't exist, as far as an image was taken with them.
Result<std::vector<std::string>> find_camera_problems(const Path& folder) {
  const auto cameras = TRY(read_colmap_cameras(folder, ModelForm::kBinary));
  if (std::ranges::all_of(cameras, camera_is_plausible)) return {};
  std::set<uint32_t> used;
  TRY(for_each_colmap_image(
      folder, Observations::kSkip,
      [&](ColmapImage& image) -> Result<> {
        used.insert(image.camera_id);
        return {};
      },
      ModelForm::kBinary));
  std::vector<std::string> problems;
  for (const ColmapCameraRecord& camera : cameras)
    if (used.erase(camera.camera_id) != 0 && !camera_is_plausible(camera))
      problems.push_back(described(camera));
  if (!used.empty()) return fail("COLMAP image references a missing camera");
  return problems;
}

// Where models can be in the mapper's output, in COLMAP's order.
Result<std::vector<Path>> model_folders(const Path& output) {
  std::vector<Path> folders = {output};
  std::vector<uint32_t> numbers;
  for (const std::string& name : TRY(platform::list_folder(output)))
    if (const auto number = parse_number<uint32_t>(name); number && std::to_string(*number) == name)
      numbers.push_back(*number);
  std::ranges::sort(numbers);
  for (uint32_t number : numbers) folders.push_back(output / std::to_string(number));
  return folders;
}

}  // namespace

Result<std::optional<MapperModel>> inspect_mapper_model(const Path& folder) {
  for (const char* file : kBinaryModelFiles)
    if (!platform::is_file(folder / file)) return std::nullopt;
  MapperModel model{.folder = folder};
  model.registered_images = TRY(read_colmap_count_header(folder / "images.bin"));
  model.points = TRY(read_colmap_count_header(folder / "points3D.bin"));
  if (model.registered_images == 0 || model.points == 0) return std::nullopt;
  constexpr uint64_t kCountSize = 8;
  const uint64_t size = TRY(platform::file_status(folder / "images.bin")).size;
  if (model.registered_images > (size - kCountSize) / kLeastImageSize)
    return fail("Invalid COLMAP registered-image count");
  model.camera_problems = TRY(find_camera_problems(folder));
  return model;
}

Result<std::optional<MapperModel>> find_mapper_model(const Path& output,
                                                     const CancelToken& cancel) {
  const auto status = platform::link_status(output);
  if (!status && status.error().is_not_found()) return std::nullopt;
  if (!TRY(status).is_folder()) return fail(Error::unsupported_path(output));
  if (auto selected = TRY(read_selected_model(output, cancel))) return selected;

  std::optional<MapperModel> best;
  for (const Path& folder : TRY(model_folders(output))) {
    TRY(cancel.check());
    auto model = TRY(inspect_mapper_model(folder));
    if (model && (!best || model->registered_images > best->registered_images))
      best = std::move(model);
  }
  return best;
}

Result<> check_written_models(const Path& output) {
  for (const Path& folder : TRY(model_folders(output)))
    if (platform::path_exists(folder / "cameras.bin")) TRY(load_validated_sparse_model(folder));
  return {};
}

Result<SparseRegistration> inspect_sparse_model_output(const Path& output, uint64_t input_images,
                                                       const CancelToken& cancel) {
  const auto model = TRY(find_mapper_model(output, cancel));
  if (!model) return no_usable_sparse_model_error();
  return check_sparse_registration(model->folder, input_images);
}

}  // namespace torvane::reconstruction
