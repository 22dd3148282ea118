// What the mapper is asked to do, as the system reasons about it. Its command line is made here and
// nowhere else.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::reconstruction {

// On what the mapper adjusts its model.
struct BaPolicy {
  // By this rule the run began. Runs from before there was one have none and stay on the processor.
  std::optional<uint32_t> version;
  bool automatic_optimization = false;  // without it the processor does all
  std::optional<uint32_t> gpu;          // a card that COLMAP may use
};

struct MapperCommand {
  Path database;
  Path images;
  Path output;                           // gets the models, or the grown input model
  std::optional<Path> input_model;       // grown by what is not in it; else the mapper begins anew
  std::optional<Path> image_list;        // the images to use; else all of the database
  std::optional<Path> constant_cameras;  // file with the ids of cameras that are not changed
  bool fix_existing_frames = false;      // those of the input model stay where they are
  bool keep_two_view_tracks = false;
  bool panorama = false;         // the images are full spheres
  bool gps_pose_priors = false;  // the database says where the images were taken

  // The first image of a model that is begun anew; else the mapper looks for a good one.
  std::optional<uint32_t> first_image;

  BaPolicy adjustment;

  // From the matches alone, with a free choice of the first image.
  bool begins_anew() const {
    return !gps_pose_priors && !input_model && !constant_cameras && !fix_existing_frames &&
           !first_image;
  }
};

// Without the options for `adjustment`, which are chosen for each run of the mapper.
std::vector<std::string> mapper_args(const MapperCommand& command);

// The output folder is the command's own: it neither holds nor lies in anything that the mapper
// reads. Asked before anything there is written or deleted.
Result<> check_mapper_output(const MapperCommand& command);

}  // namespace torvane::reconstruction
