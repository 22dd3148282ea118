// Projects of earlier versions that were stopped when all was ready for the trainer, or in the
// middle of its work: their dataset is complete and the trainer's settings are settled.
#pragma once

#include "pipeline/training/trained_model.h"

namespace torvane::pipeline {

// Trains from that dataset with those settings, and publishes the model: true, and the run has its
// result. False for a project that isn't so far, or has inputs and goes today's road; also where
// dataset, settings or the splats to begin with are no longer those that belong to the sparse
// model, from which the training then has to begin anew.
//
// It may take hours, so the project should already say that it is running.
Result<bool> finish_saved_training(Run& run, const Path& sparse_model);

// Finishes a saved training that may have come to its end: then its model only has to be published.
// `sparse_model` is the reconstruction, which positions may have placed since.
Result<bool> finish_trained_project(Run& run, const Path& sparse_model,
                                    const std::optional<TrainedModel>& model);

}  // namespace torvane::pipeline
