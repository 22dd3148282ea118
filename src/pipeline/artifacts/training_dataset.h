// The trainer's folder: pictures in images/, cameras and points in sparse/0, and a description of
// both.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/artifacts/dataset_description.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::pipeline {

struct LoadedDataset {
  DatasetDescription description;
  reconstruction::ColmapSparseModel model;
};

// The cameras and points of a dataset. Each of its pictures is there, in its camera's size; only
// the headers are read.
Result<reconstruction::ColmapSparseModel> load_dataset_model(const Path& folder,
                                                             const CancelToken& cancel);

// A dataset that was found, if description, model and pictures agree with each other.
Result<LoadedDataset> load_training_dataset(const Path& folder, const CancelToken& cancel);

// The longest side of any camera.
uint32_t longest_edge(const reconstruction::ColmapSparseModel& model);

}  // namespace torvane::pipeline
