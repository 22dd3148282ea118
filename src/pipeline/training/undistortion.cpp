#include "pipeline/training/undistortion.h"

#include <unordered_map>

#include "base/threads.h"
#include "engines/arguments.h"
#include "engines/colmap/command.h"
#include "media/pictures/colour_profile.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"
#include "media/working_files.h"
#include "platform/files.h"
#include "reconstruction/colmap/lens.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using media::Picture;
using reconstruction::ColmapCameraRecord;
using reconstruction::ColmapImage;
using reconstruction::ColmapSparseModel;
using reconstruction::Lens;

// Between the four pixels around the place; what lies outside is transparent. Pixels are as large
// as 1, so the first one's middle is at 0.5.
uint8_t alpha_at(const Picture& rgba, double x, double y) {
  const double left = std::floor(x - 0.5), top = std::floor(y - 0.5);
  const auto pixel = [&](double column, double row) -> double {
    if (column < 0 || row < 0 || column >= rgba.size.width || row >= rgba.size.height) return 0;
    return rgba
        .samples[(static_cast<size_t>(row) * rgba.size.width + static_cast<size_t>(column)) * 4 +
                 3];
  };
  const double right_share = x - 0.5 - left, lower_share = y - 0.5 - top;
  return static_cast<uint8_t>(std::lround(std::lerp(
      std::lerp(pixel(left, top), pixel(left + 1, top), right_share),
      std::lerp(pixel(left, top + 1), pixel(left + 1, top + 1), right_share), lower_share)));
}

// COLMAP drops the transparency of the pictures that it undistorts.
Result<> restore_alpha(const Path& original, const ColmapCameraRecord& camera,
                       const Path& undistorted, const ColmapCameraRecord& new_camera) {
  if (!media::read_picture_header(original).has_alpha) return {};
  const auto lens = Lens::of(camera), new_lens = Lens::of(new_camera);
  if (!lens || !new_lens) return fail("Unsupported distortion model");
  const Picture from = media::as_rgba(TRY(media::read_png(original)));
  Picture to = media::as_rgba(TRY(media::read_png(undistorted)));
  if (const auto profile = media::ColourProfile::of(undistorted)) profile->convert_to_srgb(to);
  const auto fits = [](const Picture& picture, const ColmapCameraRecord& camera) {
    return picture.size.width == camera.width && picture.size.height == camera.height;
  };
  if (!fits(from, camera) || !fits(to, new_camera))
    return fail("Undistorted alpha camera mismatch");

  // Without distortion a place in the picture and its direction differ by focal length and centre.
  const auto [center_x, center_y] = new_lens->project(0, 0);
  const auto [unit_x, unit_y] = new_lens->project(1, 1);
  uint8_t* sample = to.samples.data();
  for (uint32_t row = 0; row < to.size.height; ++row)
    for (uint32_t column = 0; column < to.size.width; ++column, sample += 4) {
      const auto [x, y] = lens->project((column + 0.5 - center_x) / (unit_x - center_x),
                                        (row + 0.5 - center_y) / (unit_y - center_y));
      if (!std::isfinite(x) || !std::isfinite(y)) return fail("Invalid distortion mapping");
      sample[3] = alpha_at(from, x, y);
    }
  return media::write_working_file(undistorted, TRY(media::encode_png(to)));
}

const ColmapCameraRecord* camera_of(const ColmapSparseModel& model, const ColmapImage& image) {
  const auto found =
      std::ranges::find(model.cameras, image.camera_id, &ColmapCameraRecord::camera_id);
  return found == model.cameras.end() ? nullptr : &*found;
}

}  // namespace

Result<UndistortedPictures> undistort_pictures(const Run& run, const ColmapSparseModel& model) {
  const Path input = run.paths.work_dir / "ordinary-training-model";
  const Path output = run.paths.work_dir / "undistorted-training";
  TRY(reconstruction::write_colmap_model_binary(model, input));
  TRY(platform::remove_tree(output));
  TRY(platform::create_folders(output));

  std::vector<std::string> arguments = {"image_undistorter"};
  engines::add_option(arguments, "--image_path", run.paths.frames_dir);
  engines::add_option(arguments, "--input_path", input);
  engines::add_option(arguments, "--output_path", output);
  engines::add_option(arguments, "--output_type", "COLMAP");
  engines::add_option(arguments, "--copy_policy", "copy");
  engines::add_option(arguments, "--max_image_size", -1);
  engines::add_option(arguments, "--max_scale", 1);
  engines::EngineStep step = run.engine_step("undistort.log");
  step.observer = run.context.show_engine(PipelineEngine::kColmap);
  TRY(engines::run_colmap_command(step, arguments, output, run.context));

  UndistortedPictures result{.images = output / "images"};
  result.model = TRY(reconstruction::load_validated_sparse_model(output / "sparse"));
  TRY(reconstruction::check_linked_observations_finite(result.model));
  if (result.model.images.size() != model.images.size()) return fail("Missing converted camera");
  TRY(parallel_for(
      model.images.size(), run.cancel(),
      [&](size_t i) -> Result<> {
        const ColmapImage& image = model.images[i];
        const auto converted =
            std::ranges::find(result.model.images, image.name, &ColmapImage::name);
        if (converted == result.model.images.end()) return fail("Missing converted camera");
        return restore_alpha(run.paths.frames_dir / image.name, *camera_of(model, image),
                             result.images / image.name, *camera_of(result.model, *converted));
      },
      media::kDecodingThreads));
  return result;
}

}  // namespace torvane::pipeline
