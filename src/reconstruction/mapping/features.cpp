#include "reconstruction/mapping/features.h"

#include <cmath>
#include <thread>

#include "base/numbers.h"
#include "engines/arguments.h"
#include "engines/colmap/cli_family.h"
#include "json/file.h"
#include "media/photos/panorama_records.h"
#include "media/pictures/image_projection.h"
#include "platform/memory.h"
#include "reconstruction/colmap/camera.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/mapping/database_step.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {
namespace {

using engines::add_option;

// Without a card. Nothing where all threads have enough memory, as they mostly have.
std::optional<uint64_t> stay_within_memory(FeatureExtraction& extraction,
                                           const std::string& first_picture,
                                           const process::RunContext& run) {
  constexpr uint32_t kDefaultImageSize = 3200;  // COLMAP's
  const auto picture = media::read_image_projection_info(extraction.images / first_picture);
  if (extraction.gpu || !picture) return std::nullopt;
  const uint32_t wanted = extraction.max_image_size.value_or(kDefaultImageSize);
  const auto [threads, max_image_size] = limits_within_free_memory(picture->stored_size, wanted);
  if (max_image_size < wanted) {
    extraction.max_image_size = max_image_size;
    run.report({.message = std::string(kSmallerForMemory), .warning = true});
  }
  if (threads >= std::thread::hardware_concurrency()) return std::nullopt;
  return threads;
}

std::vector<std::string> feature_extractor_args(const FeatureExtraction& extraction,
                                                std::optional<uint64_t> threads,
                                                engines::ColmapCliFamily family) {
  const std::string group = engines::extraction_options(family);
  std::vector<std::string> arguments = {"feature_extractor"};
  add_option(arguments, "--database_path", extraction.database);
  add_option(arguments, "--image_path", extraction.images);
  const bool new_camera = !extraction.existing_camera;
  const auto& sphere = extraction.panorama;
  if (new_camera) {
    add_option(arguments, "--ImageReader.camera_model",
               sphere ? "EQUIRECTANGULAR" : "SIMPLE_RADIAL");
    add_option(arguments, "--ImageReader.single_camera", true);
  } else {
    add_option(arguments, "--image_list_path", extraction.image_list);
    add_option(arguments, "--ImageReader.existing_camera_id", extraction.existing_camera);
  }
  add_option(arguments, group + ".use_gpu", extraction.gpu.has_value());
  add_option(arguments, group + ".max_image_size", extraction.max_image_size);
  add_option(arguments, "--SiftExtraction.max_num_features", extraction.max_features);
  add_option(arguments, group + ".num_threads", threads);
  add_option(arguments, group + ".gpu_index", extraction.gpu);
  add_option(arguments, "--ImageReader.mask_path", extraction.masks);
  if (new_camera) {
    add_option(arguments, "--image_list_path", extraction.image_list);
    add_option(
        arguments, "--ImageReader.camera_params",
        sphere ? fmt::format("{},{}", sphere->width, sphere->height) : extraction.camera_params);
  }
  return arguments;
}

}  // namespace

ExtractionLimits limits_within_memory(media::PictureSize picture, uint32_t max_image_size,
                                      uint64_t memory) {
  // Measured with COLMAP 4.2. Of the picture as it is, and as it is worked on: in twice its width
  // and height, at several sharpnesses.
  constexpr double kStoredPixel = 3, kWorkedPixel = 290;
  constexpr uint32_t kSmallest = 800;  // smaller ones show too little
  const double pixels = std::max(double{1} * picture.width * picture.height, 1.0);
  const double edge = std::max({picture.width, picture.height, 1u});
  const double scale = std::min(1.0, max_image_size / edge);
  const double available = static_cast<double>(memory);
  const double each = pixels * (kStoredPixel + kWorkedPixel * scale * scale);
  if (each <= available || edge <= kSmallest)
    return {std::max<uint64_t>(1, to_count(available / each)), max_image_size};
  const double left = std::max(available / pixels - kStoredPixel, 0.0);
  const auto fitting = static_cast<uint32_t>(edge * std::sqrt(left / kWorkedPixel));
  return {1, std::min(max_image_size, std::max(fitting, kSmallest))};
}

ExtractionLimits limits_within_free_memory(media::PictureSize picture, uint32_t max_image_size) {
  return limits_within_memory(picture, max_image_size, platform::free_memory() / 4 * 3);
}

Result<std::optional<media::PictureSize>> read_panorama_camera(const Path& database) {
  const auto camera =
      json::read_file<media::FrameSizePlan>(database.parent_path() / "panorama-camera.json");
  if (!camera && camera.error().is_not_found()) return std::nullopt;
  TRY(camera);
  return media::PictureSize{camera->sfm_width, camera->sfm_height};
}

Result<> run_colmap_feature_extractor(FeatureExtraction extraction, const engines::EngineStep& step,
                                      process::RunContext& run) {
  const NameSet names = TRY(read_name_list(extraction.image_list, "COLMAP feature_extractor"));
  if (names.empty()) return fail("COLMAP feature_extractor image list is empty");
  if (const auto sphere = TRY(read_panorama_camera(extraction.database)))
    extraction.panorama = sphere;
  TRY(take_in_pending_changes(extraction.database));
  const bool has_known_lens =
      extraction.existing_camera || extraction.camera_params || extraction.panorama;
  // COLMAP would give the pictures that a cancelled extraction has left another camera.
  if (!extraction.existing_camera)
    extraction.existing_camera = TRY(find_begun_camera(extraction.database, names));
  const auto family = TRY(engines::colmap_cli_family(step.engines.colmap, run.cancel));

  const auto threads = stay_within_memory(extraction, *names.begin(), run);
  TRY(run_on_colmap_database(extraction.database,
                             feature_extractor_args(extraction, threads, family), step, run));
  auto complete = validate_feature_database(extraction.database, names, run.cancel);
  if (!complete && !complete.error().is_cancelled())
    engines::append_colmap_explanation(step, complete.error().text());
  if (!complete || has_known_lens) return complete;
  return correct_focal_length(extraction.database, extraction.images, names, run.cancel);
}

}  // namespace torvane::reconstruction
