// The models that the mapper has left in its output folder: "0", "1" ... when it began anew, or one
// in the folder itself when it grew an existing model.
#pragma once

#include "base/cancel_token.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::reconstruction {

struct MapperModel {
  Path folder;
  uint64_t registered_images = 0;
  uint64_t points = 0;
  // Cameras that can't exist, described for the log. A model with one is not to be trusted.
  std::vector<std::string> camera_problems;

  bool is_valid() const { return camera_problems.empty(); }
};

// One model; nothing when it is empty or lacks a file.
Result<std::optional<MapperModel>> inspect_mapper_model(const Path& folder);

// The one to go on with: the selected one (model_selection.h), else the one with most registered
// images, the first of equal ones. Nothing when there is none.
Result<std::optional<MapperModel>> find_mapper_model(const Path& output, const CancelToken& cancel);

// COLMAP reports success also when the disk was full. Reads every model in the folder, and fails
// where one is not whole.
Result<> check_written_models(const Path& output);

// The model to go on with, judged by check_sparse_registration(). None is a failure here.
Result<SparseRegistration> inspect_sparse_model_output(const Path& output, uint64_t input_images,
                                                       const CancelToken& cancel);

}  // namespace torvane::reconstruction
