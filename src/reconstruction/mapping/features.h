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
  Path image_list;  // a file with a name below `images` in each line

  // The one camera that took them all.
  std::optional<std::string> camera_params;    // as format_camera_params_csv() gives them
  std::optional<media::PictureSize> panorama;  // full spheres of this size; no other camera counts
  std::optional<uint32_t> existing_camera;     // of the database, in place of a new one

  std::optional<uint32_t> gpu;  // a card that COLMAP may use
  std::optional<uint32_t> max_image_size;
  std::optional<uint32_t> max_features;
};

// COLMAP works on one picture in each thread of the processor, and needs up to some GB for it. So
// many threads have enough memory; at least one.
uint64_t threads_within_memory(media::PictureSize picture, uint32_t max_image_size,
                               uint64_t memory);

// The pictures are panoramas when `panorama` says so, or a file "panorama-camera.json" beside the
// database. COLMAP passes over what it can't read, a picture or its mask, and reports success: here
// that is a failure. What an extraction that was cancelled has finished is kept.
Result<> run_colmap_feature_extractor(FeatureExtraction extraction, const engines::EngineStep& step,
                                      process::RunContext& run);

// The sizes in which the panoramas of this database were prepared, when they are panoramas.
Result<std::optional<media::PictureSize>> read_panorama_camera(const Path& database);

}  // namespace torvane::reconstruction
