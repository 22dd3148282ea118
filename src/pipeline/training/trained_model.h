// A model that the trainer has finished, on its way to publication.
#pragma once

#include "pipeline/run/run.h"
#include "reconstruction/splats/identity.h"

namespace torvane::pipeline {

struct TrainedModel {
  Path file;
  reconstruction::IdentifiedGaussian facts;
};

// Reads all of the file.
Result<TrainedModel> prove_model(const Run& run, const Path& file);

// The model of an earlier run that ended before it was published, even if that run had no time to
// say that it was finished: a training that fails leaves no model.
std::optional<TrainedModel> find_finished_model(const Run& run);

// Says in the run and in its state what publication needs to know.
Result<> hand_over(Run& run, const TrainedModel& model);

}  // namespace torvane::pipeline
