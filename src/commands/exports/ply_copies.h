// The model as a PLY file, without the page's help.
#pragma once

#include "commands/one_project.h"
#include "commands/services.h"
#include "reconstruction/splats/export_progress.h"
#include "reconstruction/splats/transform.h"

namespace torvane::commands {

inline constexpr Event<reconstruction::EditExportProgress> kEditExportProgress{
    "gaussian-export-progress"};

// The model with its edits, for the editor in the browser. Nothing when there are none: the model
// itself will do.
Result<std::optional<Path>> prepare_editor_model(Services& services, const OneProject& request);

struct ExportTransformed {
  std::string project_id;
  reconstruction::GaussianTransform transform;
  std::optional<uint64_t> edit_revision;
  static const json::Type& json();
};
struct ExportedPly {
  Path path;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  static const json::Type& json();
};
// As edit.ply beside the model, in place of the last one.
Result<ExportedPly> export_transformed_gaussian(Services& services,
                                                const ExportTransformed& request);

struct ExportPly {
  Path source_path;  // some project's final.ply
  Path destination_path;
  static const json::Type& json();
};
// The model as it was trained, in place of whatever the user has chosen.
Result<> export_ply(Services& services, const ExportPly& request);

}  // namespace torvane::commands
