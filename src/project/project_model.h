// Where a project's finished model lies, and whether it still is the one that was recorded.
#pragma once

#include "platform/files.h"
#include "project/project_documents.h"

namespace torvane::project {

// What is wrong with a model that is not the recorded one: missing or damaged, which the next run
// mends, or replaced by another, which that run leaves alone.
Error lost_model_error(const Path& model);

// Whether the file exists or not. Holds also after the project's folder was moved or copied.
Path project_final_ply_path(const Path& folder, const ProjectMetadata& metadata);

// Looks at the size only, which is quick enough for long lists.
bool model_agrees_with_record(const Path& folder, const ProjectMetadata& metadata);

// For an imported model that is used where the user keeps it.
bool is_used_in_place(const ProjectMetadata& metadata);
bool external_source_is_unchanged(const ImportedProjectProvenance& imported);

// The user has moved or changed the file that an imported model comes from.
Error lost_source_error();

struct ExternalSource {
  Path path;
  platform::FileStamp stamp;
};
struct PreviewModel {
  Path folder;
  Path model;
  ProjectMetadata metadata;
  std::optional<ExternalSource> external_source;
};
// The model for preview, edits and exports.
Result<PreviewModel> resolve_preview_model(const Uuid& id);

// An encoded model before it has its own name.
Path unfinished_export(const Path& folder, const Uuid& export_id);

}  // namespace torvane::project
