// inputs-dataset.json in the trainer's folder: what the folder holds, and what it was made from.
#pragma once

#include <cstdint>
#include <string>

#include "base/paths.h"
#include "base/result.h"
#include "json/type.h"

namespace torvane::pipeline {

inline constexpr std::string_view kDatasetDescription = "inputs-dataset.json";

struct TrainingDataset {
  Path path;             // the folder; one that was moved or copied is made anew
  bool has_erp = false;  // faces of 360° pictures are among its images
  uint32_t max_edge = 0;
  std::string reference;  // the image that the model is first looked at from
  uint32_t derivation_version = 0;

  bool operator==(const TrainingDataset&) const = default;
  static const json::Type& json();
};

struct DatasetDescription {
  std::string identity;
  TrainingDataset dataset;
};

// Fails with "Missing training dataset identity" for a document of another shape.
Result<DatasetDescription> load_dataset_description(const Path& dataset);
Result<> save_dataset_description(const DatasetDescription& description);
// Before a dataset is changed. The old document stays beside the new one, for those who look into
// what has happened to a project.
Result<> set_dataset_description_aside(const Path& dataset);

}  // namespace torvane::pipeline
