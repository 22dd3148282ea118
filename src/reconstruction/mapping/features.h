// First step from pictures to a sparse model: COLMAP finds the points in each picture that it can
// recognise in others, and keeps them in its database.
#pragma once

#include "engines/colmap/command.h"
#include "media/pictures/picture_header.h"

namespace torvane::reconstruction {

struct FeatureExtraction {
  Path database;
  Path images;
  std::optional<Path> masks;
  // A file with a name below `images` in each line; without it, all pictures of the folder.
  std::optional<Path> image_list;

  // The camera that took them.
  std::string camera_model = "SIMPLE_RADIAL";
  bool single_camera = true;
  std::optional<std::string> camera_params;    // as format_camera_params_csv() gives them
  std::optional<media::PictureSize> panorama;  // full spheres of this size; no other camera counts
  std::optional<uint32_t> existing_camera;     // of the database, in place of a new one

  std::optional<uint32_t> gpu;  // a card that COLMAP may use
  std::optional<uint32_t> max_image_size;
  std::optional<uint32_t> max_features;
};

// The pictures are panoramas when `panorama` says so, or a file "panorama-camera.json" beside the
// database. With an image list it is made sure that the database has features of every one, since
// COLMAP passes over what it can't read.
Result<> run_colmap_feature_extractor(FeatureExtraction extraction, const engines::EngineStep& step,
                                      process::RunContext& run);

// `option_group` is that of engines::extraction_option_group().
std::vector<std::string> feature_extractor_args(const FeatureExtraction& extraction,
                                                const std::string& option_group);

// The sizes in which the panoramas of this database were prepared, when they are panoramas.
Result<std::optional<media::PictureSize>> read_panorama_camera(const Path& database);

}  // namespace torvane::reconstruction
