// How far an earlier version had come with captures that join a finished project.
#pragma once

#include "pipeline/training/trained_model.h"

namespace torvane::pipeline {

struct ReshootWork {
  std::vector<std::string> pictures;  // of the captures, by name; none when they can't be used
  std::optional<Path> sparse_model;   // in which some of them have joined the project
  std::optional<TrainedModel> trained_model;
};

// What of it can be trusted: a step counts only with all that come before it. The flags of the
// state come to say the same. Nothing is written.
Result<ReshootWork> inspect_reshoot_work(Run& run);

// The rules by which the captures' pictures were prepared, which only photos have.
std::optional<uint32_t> added_photos_policy(const PipelineStateFile& state);

}  // namespace torvane::pipeline
