// The stages of a generation, in their order. Each does its work and nothing else: what surrounds
// every stage stands in pipeline/generation.cpp, and none knows which one comes next.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Of a run that adds captures to a finished project: that project's pictures, sparse model and
// database, which stay what they are. Other runs have nothing to do here.
Result<> take_base_project(Run& run);

// Of a project whose sparse model COLMAP has made elsewhere, as earlier versions took them: its
// pictures and the model, as they are. Other runs have nothing to do here.
Result<> take_imported_reconstruction(Run& run);

// Captures become pictures in work/frames, with COLMAP's images and masks beside them. Sources
// whose pictures are all there are left alone.
Result<> prepare_captures(Run& run);

// What COLMAP has to be told of the cameras. Features that were found without it are given up.
Result<> find_focal_lengths(Run& run);

// Every picture's features, in COLMAP's database.
Result<> extract_features(Run& run);

// Which pictures show the same things.
Result<> match_pictures(Run& run);

// The cameras' places and the points that they see: a sparse model in work/colmap/authoritative.
Result<> reconstruct(Run& run);

// Is enough of every source in the model? Matches and reconstructs once more where that may help.
Result<> accept_reconstruction(Run& run);

// Where the photos know where they were taken, the sparse model comes to stand upright, in metres.
// An optional help: when it fails, the run goes on without it and says so.
Result<> apply_gps(Run& run);

// The trainer's folder: pictures and cameras, in work/brush/dataset.
Result<> prepare_training_dataset(Run& run);

// A model that is proved to be whole, but not yet the project's.
Result<> train(Run& run);

// The model becomes the project's final.ply.
Result<> publish(Run& run);

}  // namespace torvane::pipeline
