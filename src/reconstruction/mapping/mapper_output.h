// The models that the mapper has left in its output folder: "0", "1" ... when it began anew, or one
// in the folder itself when it grew an existing model.
#pragma once

#include "base/cancel_token.h"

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

// What a run reports of its sparse model.
struct SparseModelSummary {
  Path folder;
  uint64_t input_images = 0;
  uint64_t registered_images = 0;
  uint64_t points = 0;
};
Result<std::optional<SparseModelSummary>> inspect_sparse_model_output(const Path& output,
                                                                      uint64_t input_images,
                                                                      const CancelToken& cancel);
// The same for the pictures of a folder. No model is a failure here.
Result<SparseModelSummary> require_sparse_model(const Path& output, const Path& images,
                                                const CancelToken& cancel);

}  // namespace torvane::reconstruction
