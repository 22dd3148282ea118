#include "pipeline/older_versions/base_project/earlier_source.h"

#include "base/failure_name.h"
#include "pipeline/older_versions/base_project/imported_reconstruction.h"
#include "pipeline/older_versions/base_project/older_project.h"
#include "pipeline/older_versions/base_project/shared_frames.h"
#include "platform/files.h"
#include "project/working_folders.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::pipeline {
namespace {

Result<> describe_imported_source(ValidatedBaseProject& source, const CancelToken& cancel) {
  const auto& colmap = source.metadata.imported->colmap;
  if (!colmap) return fail("外部项目没有可复用的 COLMAP 数据");
  if (!colmap->reshoot_eligible)
    return fail(colmap->reshoot_reason.value_or("外部 COLMAP 数据不满足高清补拍条件"));
  PreparedCapture pictures{.id = source.paths.id.text(),
                           .projection = VideoProjection::kPerspective};
  pictures.names = TRY(check_imported_reconstruction(*colmap, cancel));
  source.state.input_type = ProjectInputType::kImages;
  source.state.frames = media::FrameState{.extracted_frames = pictures.names.size()};
  source.state.inputs =
      InputCheckpoint{.sources = {std::move(pictures)}, .prepared = true, .reshoot_eligible = true};
  source.paths.frames_dir = source.paths.colmap_frames_dir = *colmap->images_path;
  source.database = *colmap->database_path;
  source.sparse_model = colmap->sparse_model_path;
  return {};
}

// Where the project's last model is known to lie: captures that changed it all, and bridges, left
// theirs beside the first one.
Result<std::optional<Path>> recorded_model_folder(const ValidatedBaseProject& source) {
  const ReshootRecipe* recipe = reshoot_recipe(source.state);
  if (recipe && recipe->actual.reconstruction == ReconstructionMode::kFull)
    return source.paths.colmap_dir / "sparse-full";
  const auto& bridged = source.state.bridge_backfill.selected_model;
  if (!bridged) return std::nullopt;
  const Path& root = source.paths.root;
  return root / TRY(project::resolve_in_project(root, root / *bridged));
}

Result<Path> find_older_model(const ValidatedBaseProject& source, const CancelToken& cancel) {
  if (const auto folder = TRY(recorded_model_folder(source)))
    return TRY(reconstruction::inspect_sparse_model_output(
                   *folder, source.state.inputs->sources.front().names.size(), cancel))
        .model;
  return TRY(choose_best_source_reconstruction(source.paths, source.paths.frames_dir,
                                               source.metadata.output))
      .model.model;
}

}  // namespace

Result<> describe_earlier_source(ValidatedBaseProject& source, const CancelToken& cancel) {
  if (source.metadata.imported) return describe_imported_source(source, cancel);
  if (!platform::is_folder(source.paths.colmap_frames_dir))
    source.paths.colmap_frames_dir = source.paths.frames_dir;
  source.state.inputs = TRY(describe_older_inputs(source.paths, source.metadata, source.state));
  if (!gps_checkpoint_usable(source.state.gps))
    source.sparse_model = TRY(find_older_model(source, cancel));
  return {};
}

Result<> prove_earlier_source(ValidatedBaseProject& source, const CancelToken& cancel) {
  if (source.metadata.imported) return {};
  if (source.colmap_frames == source.frames)
    source.shared_frames_identity = TRY(
        validate_legacy_frame_set(source.paths, source.sparse_model, source.names.size(), cancel));
  // Newer projects tell the projection of every capture.
  for (const auto& camera : TRY(reconstruction::read_colmap_cameras(source.sparse_model)))
    if (camera.is_equirectangular() != source.state.panorama.has_value())
      return fail(FailureName::kIncompleteSource, "Invalid source projection/camera mapping");
  return {};
}

}  // namespace torvane::pipeline
