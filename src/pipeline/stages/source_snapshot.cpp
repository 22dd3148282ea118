#include "pipeline/stages/source_snapshot.h"

#include "media/working_images.h"
#include "pipeline/reshoot/base_project/base_project.h"
#include "pipeline/reshoot/snapshot/snapshot_creation.h"
#include "pipeline/state/gps_manifest.h"
#include "platform/files.h"
#include "project/document.h"
#include "project/project_model.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/splats/identity.h"

namespace torvane::pipeline {
namespace {

// What is being made for a snapshot and is no part of one yet.
constexpr std::string_view kUnfinished = ".reshoot-snapshot-";
constexpr const char* kChecking = "正在检查可复用结果";

ReshootRecipe& recipe_of(Run& run) { return *run.state.reshoot->recipe; }

void remove_unfinished_snapshots(const Path& folder) {
  const auto names = platform::list_folder(folder).value_or(std::vector<std::string>());
  for (const std::string& name : names)
    if (name.starts_with(kUnfinished)) (void)platform::remove_tree(folder / name);
}

SnapshotProgress count_files(Run& run, const char* message) {
  return [&run, message](uint64_t done, uint64_t total) {
    run.context.report({.stage = PipelineStage::kExtractingFrames,
                        .message = message,
                        .current = done,
                        .total = total,
                        .unit = "files"});
  };
}

Result<std::vector<SnapshotSourceFile>> list_pictures(const ValidatedBaseProject& source,
                                                      const std::vector<std::string>& names) {
  std::vector<SnapshotSourceFile> files;
  for (const std::string& name : names) {
    files.push_back({TRY(reconstruction::resolve_contained_file(source.frames, name)),
                     "frames/" + name, SnapshotAssetRole::kImage});
    files.push_back({TRY(reconstruction::resolve_contained_file(source.colmap_frames, name)),
                     "colmap_frames/" + name, SnapshotAssetRole::kOther});
    if (const Path mask = media::mask_path(source.masks, name); platform::is_file(mask))
      files.push_back({mask, "masks/" + mask.filename().native(), SnapshotAssetRole::kMask});
  }
  return files;
}

// The splats that a training can go on from; a damaged model is only left out.
Result<std::optional<Path>> find_initialization(Run& run, const ValidatedBaseProject& source) {
  if (recipe_of(run).actual.training != TrainingMode::kWarm) return std::nullopt;
  const Path model = project::project_final_ply_path(source.paths.root, source.metadata);
  const auto identity = reconstruction::compute_gaussian_identity(model, run.cancel());
  TRY(run.cancel().check());
  return identity ? std::optional(model) : std::nullopt;
}

// Of the space that the project's models stand in. One that has only grown stands where the project
// stood that it grew from.
const std::string& coordinate_frame_id(const ValidatedBaseProject& source,
                                       const std::string& source_identity) {
  const auto& plan = source.state.inputs->execution_plan;
  const auto* grown =
      plan ? std::get_if<IncrementalReconstruction>(&plan->reconstruction.value) : nullptr;
  return grown ? grown->seed_model.coordinate_frame_id : source_identity;
}

// Copies what this run needs of the project, which the user may change or delete from then on.
Result<> freeze_base_project(Run& run, const Path& target) {
  const Uuid& project = run.project.reshoot->base_project_id;
  const auto source = TRY(validate_base_project(project, run.cancel()));
  const auto still_unchanged = [&]() -> Result<> {
    if (TRY(compute_base_project_identity(source)) != recipe_of(run).options.source_identity)
      return base_project_changed_error();
    return {};
  };
  TRY(still_unchanged());
  const auto context =
      TRY(describe_base_project(source.paths, source.metadata, source.state,
                                recipe_of(run).options.source_identity, run.cancel()));
  if (context.names.empty()) return fail("Reshoot source contains no prepared images");

  const Path context_file = run.paths.work_dir / fmt::format("{}context.json", kUnfinished);
  TRY(project::save_json_document(context_file, context));
  SnapshotRequest request;
  request.target = target;
  request.sparse_model = source.sparse_model;
  request.database = source.database;
  request.initialization = TRY(find_initialization(run, source));
  request.files = TRY(list_pictures(source, context.names));
  request.coordinate_frame_id = coordinate_frame_id(source, context.source_identity);
  request.base_project_id = project;
  request.still_unchanged = still_unchanged;
  request.files.push_back({context_file, std::string(kSnapshotContext), SnapshotAssetRole::kOther});
  if (const Path gps = gps_manifest_path(source.paths.work_dir); platform::is_file(gps))
    request.files.push_back({gps, gps_manifest_path({}).native(), SnapshotAssetRole::kGps});
  TRY(create_reshoot_snapshot(request, run.cancel(), count_files(run, "正在准备原项目文件")));
  return platform::remove_file(context_file);
}

}  // namespace

Result<FrozenBaseProject> take_snapshot(Run& run) {
  run.context.report({.source = std::string(kBaseProjectId)});
  run.report(PipelineStage::kExtractingFrames, kChecking, 0);
  if (!run.project.reshoot) return fail("Missing reshoot provenance");
  if (!run.state.reshoot->recipe) return fail("Missing reshoot recipe");

  FrozenBaseProject source{.folder = run.paths.work_dir / kReshootSnapshotFolder};
  remove_unfinished_snapshots(run.paths.work_dir);
  if (!platform::path_exists(source.folder)) {
    const project::ReshootProvenance& reshoot = *run.project.reshoot;
    TRY(check_base_project_exists(reshoot.base_project_id, reshoot.base_project_path));
    const auto frozen = freeze_base_project(run, source.folder);
    // Somebody is deleting the project.
    if (!frozen && frozen.error().is_not_found())
      return base_project_gone_error(reshoot.base_project_path);
    TRY(frozen);
  }
  source.snapshot = TRY(verify_own_snapshot(source.folder, run.state.reshoot->snapshot_v3_identity,
                                            run.cancel(), count_files(run, kChecking)));
  if (source.snapshot.base_project_id != run.project.reshoot->base_project_id)
    return snapshot_changed_error();

  source.context = TRY(read_source_context(source.folder));
  if (!source.context.reshoot_eligible)
    return fail("Reshoot snapshot is not eligible for reusable reconstruction");
  if (source.context.source_identity != recipe_of(run).options.source_identity)
    return fail("Reshoot snapshot does not match the saved source identity");
  return source;
}

}  // namespace torvane::pipeline
