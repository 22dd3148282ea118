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
// many threads have enough memory. Where not even one has, the pictures must be smaller for it.
struct ExtractionLimits {
  uint64_t threads = 1;
  uint32_t max_image_size = 0;

  bool operator==(const ExtractionLimits&) const = default;
};
ExtractionLimits limits_within_memory(media::PictureSize picture, uint32_t max_image_size,
                                      uint64_t memory);
// Within what is free now.
ExtractionLimits limits_within_free_memory(media::PictureSize picture, uint32_t max_image_size);

// What the user should know then.
constexpr std::string_view kSmallerForMemory =
    "空闲内存不多，会用缩小的图片计算相机位置。先关闭其他程序，模型可能会更好。";

// The pictures are panoramas when `panorama` says so, or a file "panorama-camera.json" beside the
// database. COLMAP passes over what it can't read, a picture or its mask, and reports success: here
// that is a failure. What an extraction that was cancelled has finished is kept.
Result<> run_colmap_feature_extractor(FeatureExtraction extraction, const engines::EngineStep& step,
                                      process::RunContext& run);

// The sizes in which the panoramas of this database were prepared, when they are panoramas.
Result<std::optional<media::PictureSize>> read_panorama_camera(const Path& database);

}  // namespace torvane::reconstruction
