// A new project: its folder, project.json and the first state.json.
//
// Creation may stop at any point, be it by a crash. A marker in the folder tells until the end that
// the folder is ours and not complete. Started again with the same intent, the creation goes on in
// the same folder; anything else that stands there is left alone.
#pragma once

#include "pipeline/inputs/generation_inputs.h"
#include "pipeline/state/state_file.h"
#include "project/creation_intent.h"
#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

struct NewProject {
  std::string name;         // as shown
  std::string folder_name;  // in the projects root, unless the intent or `folder` says where
  std::optional<Path> source_path;
  ProjectInputType input_type = ProjectInputType::kVideo;
  Quality quality = Quality::kFast;
  Path projects_root;
  std::optional<project::ProjectCreationIntent> intent;
  std::optional<Path> folder;
  std::optional<Uuid> workspace_task_id;  // the intent's comes first
  // A project with an intent joins the catalog only when it is bound to its task.
  bool register_in_catalog = false;
  std::optional<project::ReshootProvenance> reshoot = {};  // of a project that adds to another
};

// What a model of this capture is called: as its file or folder, or by the title that a phone gave
// it. Photos that were picked by hand are known by the folder in which the first of them lies.
std::string name_of_capture(const CaptureFiles& source);

struct CreatedProject {
  project::ProjectPaths paths;
  project::ProjectMetadata metadata;
  bool adopted = false;  // an earlier attempt had made it already
};

// What an earlier attempt has completed; nothing when the folder is free to be filled. Fails with
// "Project creation binding mismatch" when something else is there.
Result<std::optional<project::ProjectMetadata>> adopt_project_creation(
    const project::ProjectCreationIntent& intent);

// The state holds what the caller knows of the run; what follows from the project is filled in.
Result<CreatedProject> create_project_folder(const NewProject& project, PipelineStateFile state);

// Makes a project of a video or images, after a look at them and, with an identity, the proof that
// they are still those that the user has confirmed. Source path, input type and, where they are
// missing, name and folder name come from the source, which is used where it lies.
Result<CreatedProject> create_project_from_source(
    const CaptureFiles& source, const std::optional<std::string>& identity, NewProject project,
    PipelineStateFile state, const CancelToken& cancel = {},
    const std::function<void(uint64_t done, uint64_t total)>& progress = {});

}  // namespace torvane::pipeline
