#pragma once

#include "pipeline/run/run.h"
#include "pipeline/state/gps_manifest.h"

namespace torvane::pipeline {

struct GpsPositions {
  std::vector<GpsRecord> records;
  // From which the model of a finished project was measured that this run adds to.
  std::optional<media::GpsFix> origin;
};

// Where the run's photos were taken, as far as they know it. Of the pictures of a finished project
// the run holds what that project knew, also when its photos are gone.
Result<GpsPositions> gather_gps_records(const Run& run);

}  // namespace torvane::pipeline
