#pragma once

#include "pipeline/run/run.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::pipeline {

// The model without its panoramas and what only they have seen.
reconstruction::ColmapSparseModel without_panoramas(reconstruction::ColmapSparseModel model);

// Whether the installed trainer knows all lenses of the model, so that it can be given the pictures
// as they are.
bool trainer_knows_lenses(const Run& run, const reconstruction::ColmapSparseModel& flat);

// Puts the model's pictures into the dataset: second names of the prepared ones, or undistorted
// ones for a trainer that doesn't know the lenses; of each panorama the six faces. Gives the model
// with the cameras that fit them.
Result<reconstruction::ColmapSparseModel> place_training_pictures(
    const Run& run, const reconstruction::ColmapSparseModel& model, bool as_they_are);

}  // namespace torvane::pipeline
