// Binds a project that is to be made to the task and the request that it is made for, so that a
// creation that was interrupted is taken up again and never begun twice.
#pragma once

#include "engines/brush/execution.h"
#include "json/record.h"

namespace torvane::project {

struct ProjectCreationIntent {
  std::optional<uint32_t> ordinary_image_preparation_version;
  std::optional<uint32_t> camera_grouping_policy_version;
  std::optional<uint32_t> ba_policy_version;
  std::optional<engines::BrushExecutionOptions> brush_execution_options;
  Uuid intent_id;  // the task's
  Uuid project_id;
  Uuid task_id;
  Uuid creating_run_id;
  Path project_path;             // the folder to create
  std::string request_identity;  // what the request settles for good

  // The same project for the same request, whichever run it is that asks.
  bool same_creation(const ProjectCreationIntent& other) const;
  static const json::Type& json();
};

struct ProjectCreationState {
  ProjectCreationIntent intent;
  bool ready = false;  // the project belongs to its task now
  static const json::Type& json();
};

}  // namespace torvane::project
