// Features of pictures that one camera has taken.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

struct CameraGroup {
  size_t source = 0;  // in the checkpoint's list
  size_t index = 0;   // among the source's groups
  std::vector<std::string> names;
  std::optional<uint32_t> reused_camera;  // of the database, in place of a new one
};

Result<> extract_group_features(Run& run, const CameraGroup& group);

// Notes with each source which of the database's cameras have taken its pictures.
Result<> record_cameras(Run& run);

}  // namespace torvane::pipeline
