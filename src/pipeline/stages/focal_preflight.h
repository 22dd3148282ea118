// COLMAP doesn't read the focal length of PNG photos. Before features are extracted, it is read
// here, and what was made under another focal length is marked to be made again.
#pragma once

#include "engines/engine_paths.h"
#include "pipeline/state/state_file.h"
#include "process/run_context.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

struct FocalPreflight {
  const engines::EnginePaths& engines;
  const project::ProjectPaths& paths;
  PipelineStateFile& state;  // with inputs, whose pictures are prepared
  // Writes the state to the disk.
  std::function<Result<>()> save;
  // Moves the work folders out of the way that the state's `retry_cache_pending` names.
  std::function<Result<>()> archive_outdated_work;
};

// Returns what COLMAP has to be told: a record for each group of a source's photos, by source and
// group as find_source_cameras() numbers them. Groups without one need nothing.
//
// A change is saved before anything is moved, and completed by the next run where this one ends too
// early. It must not come after the check whether features are there: it can take that back.
Result<std::vector<media::FocalRecord>> run_focal_preflight(const FocalPreflight& preflight,
                                                            process::RunContext& run);

// The camera of a group, as COLMAP's options take it; nothing without a record.
std::optional<std::string> focal_camera_params(const std::vector<media::FocalRecord>& records,
                                               std::string_view source_id, uint64_t group);

}  // namespace torvane::pipeline
