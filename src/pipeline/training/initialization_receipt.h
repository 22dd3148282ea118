// Which files in the trainer's data folder, from which a training begins, are our own. Others were
// put there by the user and are never touched.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/value.h"
#include "pipeline/state/state_file.h"
#include "project/project_paths.h"
#include "reconstruction/splats/identity.h"

namespace torvane::pipeline {

// What the files were made for.
struct InitializationBinding {
  std::optional<std::string> source_sha256;
  std::optional<std::string> coordinate_frame_id;
  std::optional<json::Value> transform;
  std::optional<std::string> dataset_identity;

  bool operator==(const InitializationBinding&) const = default;
  static const json::Type& json();
};

struct InitializationReceipt {
  uint32_t version = 1;
  InitializationBinding binding;
  std::vector<reconstruction::GaussianIdentity> owned;

  bool operator==(const InitializationReceipt&) const = default;
  static const json::Type& json();
};

Path initialization_receipt_file(const Path& dataset);

// What the files of a run in this state are made for.
Result<InitializationBinding> expected_initialization_binding(const PipelineStateFile& state);

// The files in the dataset that are proved to be ours: by a receipt for trainings from the same
// splats, or by what the state itself knows. A receipt for anything else is a failure.
Result<std::vector<reconstruction::GaussianIdentity>> read_initialization_receipt(
    const project::ProjectPaths& paths, const PipelineStateFile& state, const Path& dataset,
    const CancelToken& cancel);

Result<> save_training_initialization(const project::ProjectPaths& paths,
                                      const PipelineStateFile& state, const Path& dataset,
                                      std::vector<reconstruction::GaussianIdentity> owned);

}  // namespace torvane::pipeline
