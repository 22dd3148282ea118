// COLMAP grows the finished reconstruction once more, now knowing where the photos were taken. All
// of it happens in work/colmap/gps-v1: the model and the database of the run stay as they are.
#pragma once

#include "pipeline/run/run.h"
#include "pipeline/state/gps_manifest.h"
#include "reconstruction/mapping/mapper_command.h"

namespace torvane::pipeline {

struct GpsRequest {
  GpsManifest manifest;  // with an origin
  // The positions are good enough to place the model, not only to tell which photos are near each
  // other.
  bool true_scale = false;
  // That made the run's model. An input model stays what it is, but for one common move.
  reconstruction::MapperCommand mapper;
};

struct GpsReconstruction {
  Path model;
  // By which the input model, else what the mapper made, was placed: in metres, with the y axis
  // down and the z axis south. Nothing when positions only helped to match.
  std::optional<reconstruction::Similarity> transform;
};

// Nothing when this COLMAP can't do it, or when the result is worse than the run's model or doesn't
// agree with the positions; "gps.log" tells which.
Result<std::optional<GpsReconstruction>> run_gps_reconstruction(Run& run,
                                                                const GpsRequest& request);

}  // namespace torvane::pipeline
