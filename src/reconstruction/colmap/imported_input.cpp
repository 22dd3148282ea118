#include "reconstruction/colmap/imported_input.h"

#include <deque>
#include <unordered_map>

#include "base/sha256.h"
#include "base/threads.h"
#include "json/record.h"
#include "media/files_identity.h"
#include "media/pictures/image_projection.h"
#include "platform/files.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {

JSON_RECORD(ColmapInput, kRefuseUnknown, required("model", &ColmapInput::model),
            required("images", &ColmapInput::images), nullable("database", &ColmapInput::database),
            nullable("identity", &ColmapInput::identity));

namespace {

using Names = std::vector<std::string>;

std::unexpected<Error> input_changed() { return fail(Error::coded("INPUT_CHANGED")); }

Result<ColmapInput> normalized(ColmapInput input) {
  input.model = TRY(platform::real_path(input.model));
  input.images = TRY(platform::real_path(input.images));
  if (input.database)
    input.database =
        TRY(platform::path_exists(*input.database) ? platform::real_path(*input.database)
                                                   : platform::absolute_path(*input.database));
  return input;
}

// Which files there are, with their sizes and times.
Result<std::string> fingerprint_colmap_input(const ColmapInput& input, const Names& image_names) {
  std::vector<Path> files = TRY(locate_colmap_model_files(input.model));
  for (const char* name :
       {"cameras.bin", "images.bin", "points3D.bin", "cameras.txt", "images.txt", "points3D.txt"}) {
    const Path file = input.model / name;
    const auto status = platform::link_status(file);
    if (!status) continue;
    if (!status->is_regular()) return colmap_data_mismatch_error();
    if (std::ranges::find(files, file) == files.end()) files.push_back(file);
  }
  for (const std::string& name : image_names)
    files.push_back(TRY(resolve_contained_file(input.images, name)));
  if (input.database && platform::is_file(*input.database)) files.push_back(*input.database);
  return media::compute_files_identity("colmap", files);
}

bool can_be_trained_from(const ColmapCameraRecord& camera) {
  constexpr uint64_t kMostPixels = (512 << 20) / 4;  // as RGBA in 512 MiB
  uint64_t pixels = 0;
  if (__builtin_mul_overflow(camera.width, camera.height, &pixels) || pixels > kMostPixels)
    return false;
  if (camera.is_equirectangular())
    return camera.width == 2 * camera.height && camera.params[0] == double(camera.width) &&
           camera.params[1] == double(camera.height);
  const CameraModelLayout& layout = camera.layout();
  return layout.perspective &&
         std::all_of(camera.params.begin(), camera.params.begin() + layout.focal_count,
                     [](double focal) { return focal > 0; });
}

Result<> add_file_state(Sha256& digest, const Path& file) {
  const auto status = TRY(platform::file_status(file));
  digest.add(file.native());
  digest.add_number(status.size);
  digest.add_number<__int128>(status.modified.time_since_epoch().count());
  return {};
}

// Of the model's content and of the pictures' and the database's state. Fails when a picture isn't
// the one that its camera took.
Result<std::string> content_identity(const ColmapInput& input, const ColmapSparseModel& model,
                                     const CancelToken& cancel) {
  Sha256 digest;
  for (const Path& file : TRY(locate_colmap_model_files(input.model)))
    TRY(digest.add_file(file, cancel));
  for (const char* name : {"cameras.txt", "images.txt", "points3D.txt"})
    if (platform::is_file(input.model / name)) TRY(digest.add_file(input.model / name, cancel));

  std::unordered_map<uint32_t, const ColmapCameraRecord*> cameras;
  for (const ColmapCameraRecord& camera : model.cameras) cameras.emplace(camera.camera_id, &camera);
  std::vector<Path> pictures;
  for (const ColmapImage& image : model.images)
    pictures.push_back(TRY(resolve_contained_file(input.images, image.name)));
  const auto headers = TRY(media::scan_image_headers_parallel(pictures, cancel));
  for (size_t i = 0; i < pictures.size(); ++i) {
    const ColmapCameraRecord& camera = *cameras.at(model.images[i].camera_id);
    const media::ImageProjectionInfo& picture = headers[i];
    if (picture.exif_orientation != 1 || picture.stored_size.width != camera.width ||
        picture.stored_size.height != camera.height ||
        (camera.is_equirectangular() && picture.unsupported_panorama_metadata))
      return imported_colmap_validation_error("picture and camera differ: " + shown(pictures[i]));
    TRY(add_file_state(digest, pictures[i]));
  }
  if (input.database && platform::file_status(*input.database))
    TRY(add_file_state(digest, *input.database));
  return digest.hex();
}

// What an earlier validation has found.
struct Remembered {
  ColmapInput input;  // without identity
  std::string fingerprint;
  ValidatedColmapInput result;
  bool final = true;  // the next time would give the same answer
};

class Validator {
 public:
  Result<ValidatedColmapInput> validate(ColmapInput input, const CancelToken& cancel) {
    const auto expected = std::exchange(input.identity, std::nullopt);
    const auto lock = TRY(lock_unless_cancelled(mutex_, cancel));
    if (const Remembered* known = find_unchanged(input)) {
      if (expected && *expected != known->result.identity) return input_changed();
      return known->result;
    }
    const Remembered found = TRY(validate_files(input, expected, cancel));
    if (found.final) remember(found);
    return found.result;
  }

 private:
  // Null also when pictures are gone that the model named then: it may name others now.
  const Remembered* find_unchanged(const ColmapInput& input) const {
    const auto known = std::ranges::find(memory_, input, &Remembered::input);
    if (known == memory_.end()) return nullptr;
    const auto now = fingerprint_colmap_input(input, known->result.image_names);
    return now == known->fingerprint ? &*known : nullptr;
  }

  void remember(Remembered result) {
    std::erase_if(memory_, [&](const auto& known) { return known.input == result.input; });
    if (memory_.size() == 8) memory_.pop_front();
    memory_.push_back(std::move(result));
  }

  static Result<Remembered> validate_files(const ColmapInput& input,
                                           const std::optional<std::string>& expected,
                                           const CancelToken& cancel) {
    TRY(cancel.check());
    const std::string model_before = TRY(fingerprint_colmap_input(input, {}));
    const ColmapSparseModel model = TRY(load_validated_sparse_model(input.model));
    if (TRY(fingerprint_colmap_input(input, {})) != model_before) return input_changed();

    ValidatedColmapInput result = {.points3d = model.points.size(),
                                   .camera_count = model.cameras.size()};
    std::set<uint32_t> panoramas;
    for (const ColmapCameraRecord& camera : model.cameras) {
      if (!can_be_trained_from(camera)) return imported_colmap_validation_error("camera");
      if (camera.is_equirectangular()) panoramas.insert(camera.camera_id);
    }
    for (const ColmapImage& image : model.images) {
      result.image_names.push_back(image.name);
      result.uses_equirectangular |= panoramas.contains(image.camera_id);
    }
    if (model.images.size() < 2) return imported_colmap_validation_error("fewer than two images");

    const std::string before = TRY(fingerprint_colmap_input(input, result.image_names));
    result.identity = TRY(content_identity(input, model, cancel));
    if (expected && *expected != result.identity) return input_changed();
    Result<bool> fits = false;
    if (input.database) fits = database_fits_imported_model(*input.database, model, cancel);
    TRY(cancel.check());
    result.database_fits = fits.value_or(false);
    if (TRY(fingerprint_colmap_input(input, result.image_names)) != before) return input_changed();
    return Remembered{input, before, std::move(result), fits.has_value()};
  }

  std::timed_mutex mutex_;
  std::deque<Remembered> memory_;
};

}  // namespace

Result<ValidatedColmapInput> validate_reusable_colmap_input(const ColmapInput& input,
                                                            const CancelToken& cancel) {
  static Validator validator;
  return validator.validate(TRY(normalized(input)), cancel);
}

}  // namespace torvane::reconstruction
