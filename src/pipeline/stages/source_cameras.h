// Which pictures of a source are of one camera.
#pragma once

#include "pipeline/state/input_checkpoint.h"
#include "project/project_paths.h"
#include "reconstruction/mapping/camera_groups.h"

namespace torvane::pipeline {

struct SourceCameras {
  // Each has a camera of its own.
  reconstruction::CameraGroups groups;
  // But for pictures that were added to a finished project and were taken with its camera.
  std::optional<uint32_t> reused_camera;
  bool unlike = false;  // the user says that it is that camera, but the pictures don't fit it
};

// Of a source whose pictures are prepared. The finished project that others are added to has no
// groups: its cameras are known.
Result<SourceCameras> find_source_cameras(const InputCheckpoint& inputs,
                                          const PreparedCapture& source,
                                          const project::ProjectPaths& paths,
                                          const CancelToken& cancel);

}  // namespace torvane::pipeline
