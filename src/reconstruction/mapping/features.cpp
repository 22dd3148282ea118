#include "reconstruction/mapping/features.h"

#include "engines/arguments.h"
#include "json/json.h"
#include "media/photos/panorama_records.h"
#include "platform/files.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {

using engines::add_option;

Result<std::optional<media::PictureSize>> read_panorama_camera(const Path& database) {
  const auto text = platform::read_file(database.parent_path() / "panorama-camera.json");
  if (!text && text.error().is_not_found()) return std::nullopt;
  const auto camera = TRY(json::read<media::PanoramaCheckpoint>(TRY(text)));
  return media::PictureSize{camera.sfm_width, camera.sfm_height};
}

std::vector<std::string> feature_extractor_args(const FeatureExtraction& extraction,
                                                const std::string& option_group) {
  std::vector<std::string> arguments = {"feature_extractor"};
  add_option(arguments, "--database_path", extraction.database);
  add_option(arguments, "--image_path", extraction.images);
  const bool new_camera = !extraction.existing_camera;
  const auto& sphere = extraction.panorama;
  if (new_camera) {
    add_option(arguments, "--ImageReader.camera_model",
               sphere ? std::string("EQUIRECTANGULAR") : extraction.camera_model);
    add_option(arguments, "--ImageReader.single_camera", extraction.single_camera);
  } else {
    add_option(arguments, "--image_list_path", extraction.image_list);
    add_option(arguments, "--ImageReader.existing_camera_id", extraction.existing_camera);
  }
  add_option(arguments, option_group + ".use_gpu", extraction.gpu.has_value());
  add_option(arguments, option_group + ".max_image_size", extraction.max_image_size);
  add_option(arguments, "--SiftExtraction.max_num_features", extraction.max_features);
  add_option(arguments, option_group + ".gpu_index", extraction.gpu);
  add_option(arguments, "--ImageReader.mask_path", extraction.masks);
  if (new_camera) {
    add_option(arguments, "--image_list_path", extraction.image_list);
    add_option(
        arguments, "--ImageReader.camera_params",
        sphere ? fmt::format("{},{}", sphere->width, sphere->height) : extraction.camera_params);
  }
  return arguments;
}

Result<> run_colmap_feature_extractor(FeatureExtraction extraction, const engines::EngineStep& step,
                                      process::RunContext& run) {
  NameSet names;
  if (extraction.image_list) {
    names = TRY(read_name_list(*extraction.image_list, "COLMAP feature_extractor"));
    if (names.empty()) return fail("COLMAP feature_extractor image list is empty");
  }
  if (const auto sphere = TRY(read_panorama_camera(extraction.database)))
    extraction.panorama = sphere;
  const std::string group = TRY(engines::extraction_option_group(step.engines, run.cancel));

  TRY(engines::run_colmap_command(step, feature_extractor_args(extraction, group),
                                  extraction.database.parent_path(), run));
  if (!extraction.image_list) return {};
  auto complete = validate_feature_database(extraction.database, names, run.cancel);
  if (!complete && !complete.error().is_cancelled())
    engines::append_colmap_explanation(step, complete.error().text());
  return complete;
}

}  // namespace torvane::reconstruction
