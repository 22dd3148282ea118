// May these captures be added to that project? Asked before a task is created, and again before its
// project is made.
#pragma once

#include "engines/engine_paths.h"
#include "media/projection_detection.h"
#include "pipeline/inputs/authorized_paths.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "process/run_context.h"

namespace torvane::pipeline {

struct ReshootRequest {
  Uuid base_project_id;
  ReshootOptions options;
};

struct ConfirmedReshoot {
  ValidatedBaseProject source;
  BaseProjectInspection inspection;
};

// Fails with "INPUT_CHANGED: ..." when the project is not the one that the user has agreed to, and
// with "CONFIRMATION_REQUIRED" where the user still has to answer; the context then names the
// question: "camera_relation" of an ordinary capture, or "source_project" itself.
Result<ConfirmedReshoot> confirm_reshoot(const engines::EnginePaths& engines,
                                         const ReshootRequest& request,
                                         const GenerationInputs& inputs, process::RunContext& run);

// The captures fit the project and show something new.
Result<> check_new_captures(const engines::EnginePaths& engines, const ConfirmedReshoot& project,
                            const GenerationInputs& inputs, process::RunContext& run);

// A project may use files outside its own folder, where an agent may not have everything read.
ServiceResult<> authorize_base_project(const ValidatedBaseProject& source,
                                       const AuthorizedRoots& roots);

// A project of panoramas takes only full panoramas, every other one only ordinary pictures. Gives
// the reason where a capture doesn't fit, by its metadata or by what the user has said that it is.
std::optional<std::string> find_incompatibility(VideoProjection project,
                                                const media::ProjectionDetection& capture,
                                                VideoProjection choice = VideoProjection::kAuto);

}  // namespace torvane::pipeline
