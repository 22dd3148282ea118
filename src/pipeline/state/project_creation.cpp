#include "pipeline/state/project_creation.h"

#include "base/text.h"
#include "media/files_identity.h"
#include "media/photos/image_sequence.h"
#include "media/photos/panorama_records.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/inputs/phone_title.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"
#include "project/project_documents.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

using project::ProjectCreationIntent;
using project::ProjectMetadata;
using project::ProjectPaths;

std::unexpected<Error> binding_mismatch() { return fail("Project creation binding mismatch"); }

bool is_free(const Path& folder) {
  if (!platform::path_exists(folder)) return true;
  const auto names = platform::list_folder(folder);
  return names && names->empty();
}

ProjectMetadata first_metadata(const NewProject& project, const ProjectPaths& paths) {
  ProjectMetadata metadata;
  metadata.app_id = project::kAppId;
  metadata.id = paths.id;
  metadata.workspace_task_id = project.intent ? project.intent->task_id : project.workspace_task_id;
  metadata.name = project.name;
  metadata.created_at = std::chrono::floor<std::chrono::milliseconds>(now());
  metadata.source_path = project.source_path;
  metadata.input_type = project.input_type;
  metadata.quality = project.quality;
  metadata.project_path = paths.root;
  metadata.reshoot = project.reshoot;
  return metadata;
}

void complete_first_state(PipelineStateFile& state, const NewProject& project) {
  state.stage = PipelineStage::kCreated;
  state.preset = project.quality;
  state.input_type = project.input_type;
  if (!project.intent) return;
  const ProjectCreationIntent& intent = *project.intent;
  state.creation = project::ProjectCreationState{.intent = intent};
  state.ordinary_image_preparation_version = intent.ordinary_image_preparation_version;
  state.camera_grouping_policy_version = intent.camera_grouping_policy_version;
  state.ba_policy_version = intent.ba_policy_version;
  state.brush_training.execution_options = intent.brush_execution_options;
}

// A project that is bound to its task may have finished stages already.
bool is_ready(const ProjectPaths& paths) {
  const auto state = load_pipeline_state(paths);
  return state && state->creation && state->creation->ready;
}

// The folder itself takes the name: another program may be creating a project at this moment.
Result<Path> create_unique_folder(const Path& parent, const std::string& name) {
  TRY(platform::create_folders(parent));
  while (true) {
    const Path folder = project::unique_child_path(parent, name);
    const auto created = platform::create_new_folder(folder);
    if (created) return folder;
    if (created.error().io_kind() != IoKind::kAlreadyExists) return fail(created.error());
  }
}

}  // namespace

std::string name_of_capture(const CaptureFiles& source) {
  if (auto title = phone_title(source)) return *std::move(title);
  const Path place = place_of_capture(source);
  const bool is_video = std::holds_alternative<VideoFile>(source.value);
  const std::string name = shown(is_video ? place.stem() : place.filename());
  return name.empty() ? "images" : name;
}

Result<std::optional<ProjectMetadata>> adopt_project_creation(const ProjectCreationIntent& intent) {
  const ProjectPaths paths = project::build_project_paths(intent.project_id, intent.project_path);
  if (is_free(paths.root)) return std::nullopt;
  const auto state = load_pipeline_state(paths);
  if (state && state->creation && state->creation->intent.same_creation(intent)) {
    if (auto metadata = project::read_verified_metadata(paths.root, paths.id))
      return std::move(*metadata);
  }
  if (platform::path_exists(project::creation_marker(paths.root, intent.intent_id)))
    return std::nullopt;
  return binding_mismatch();
}

Result<CreatedProject> create_project_folder(const NewProject& project, PipelineStateFile state) {
  std::optional<ProjectMetadata> earlier;
  Uuid id = platform::random_uuid(), marker = id;
  Path folder;
  if (project.intent) {
    earlier = TRY(adopt_project_creation(*project.intent));
    id = project.intent->project_id;
    marker = project.intent->intent_id;
    folder = project.intent->project_path;
  } else if (project.folder) {
    folder = *project.folder;
  } else {
    folder = TRY(create_unique_folder(project.projects_root, project.folder_name));
  }
  const ProjectPaths paths = project::build_project_paths(id, folder);

  if (!earlier) {
    if (platform::path_exists(paths.project_file) && !project.intent) return binding_mismatch();
    TRY(project::prepare_project_directory(folder, marker));
    TRY(platform::create_folders(paths.source_dir));
    TRY(project::restore_working_folders(paths));
  }
  const ProjectMetadata metadata = earlier ? *earlier : first_metadata(project, paths);
  if (!earlier || !is_ready(paths)) {
    complete_first_state(state, project);
    TRY(project::save_project_metadata(paths, metadata));
    TRY(save_pipeline_state(paths, state));
  }
  TRY(platform::remove_file(project::creation_marker(folder, marker)));

  if (project.register_in_catalog && !project.intent && !project.folder)
    TRY(project::upsert_indexed_project(id, folder));
  return CreatedProject{paths, metadata, earlier.has_value()};
}

Result<CreatedProject> create_project_from_source(
    const CaptureFiles& source, const std::optional<std::string>& identity, NewProject project,
    PipelineStateFile state, const CancelToken& cancel,
    const std::function<void(uint64_t, uint64_t)>& progress) {
  const auto* video = std::get_if<VideoFile>(&source.value);
  const auto* folder = std::get_if<ImageFolder>(&source.value);
  if (video && !TRY(platform::file_status(video->path)).is_regular())
    return fail(Error::unsupported_path(video->path));

  if (!video) {
    const auto usable =
        TRY(media::leave_out_broken_copies(TRY(list_capture_files(source)), cancel));
    state.image_sequence = TRY(media::inspect_image_sequence(
                                   usable.images, media::SequenceSizes::kAny, cancel, progress))
                               .info;
  }
  if (identity && TRY(compute_input_identity(source)) != *identity)
    return fail(media::material_changed_error());

  project.input_type = video ? ProjectInputType::kVideo : ProjectInputType::kImages;
  if (video) project.source_path = video->path;
  if (folder) project.source_path = folder->path;
  if (project.name.empty()) project.name = name_of_capture(source);
  if (project.folder_name.empty()) {
    project.folder_name = local_time_name(now()) + '_' + project::project_folder_name(project.name);
  }
  return create_project_folder(project, std::move(state));
}

}  // namespace torvane::pipeline
