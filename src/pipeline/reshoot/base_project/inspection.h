// What the user is shown of a finished project before captures are added to it.
#pragma once

#include "pipeline/reshoot/base_project/base_project.h"

namespace torvane::pipeline {

struct BaseProjectInspection {
  std::string source_identity;  // what the user agrees to
  VideoProjection projection = VideoProjection::kPerspective;
  bool warm_available = false;  // training can go on from the project's model
  Uuid project_id;
  std::string project_name;
  Quality quality = Quality::kFast;
  bool planner_enabled = false;
  // Of the first camera.
  uint32_t camera_id = 0;
  std::string camera_model;
  uint64_t width = 0, height = 0;
  uint64_t source_image_count = 0;
  bool eligible = true;
  std::optional<std::string> reason;  // when it isn't
  bool imported = false;
  std::optional<FailureFacts> reason_facts;

  static const json::Type& json();
};

Result<BaseProjectInspection> inspect_base_project(const Uuid& project_id,
                                                   const CancelToken& cancel);
Result<BaseProjectInspection> inspect_reshoot_source(const ValidatedBaseProject& source);

}  // namespace torvane::pipeline
