#include "pipeline/reshoot/base_project/base_project.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "pipeline/older_versions/base_project/earlier_source.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/reshoot/base_project/prepared_pictures.h"
#include "pipeline/reshoot/snapshot/snapshot.h"
#include "pipeline/state/gps_manifest.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {
namespace {

// Only what the project's own state says: no large file is opened yet.
Result<std::vector<std::string>> check_state(const PipelineStateFile& state) {
  if (!state.inputs->reshoot_eligible) return fail("外部项目没有可复用的 COLMAP 数据");
  if (!state.frames || !state.frames->extracted_frames)
    return fail(FailureName::kIncompleteSource, "项目缺少已准备图片数量");
  std::vector<std::string> names = picture_names(state.inputs->sources);
  if (names.size() != *state.frames->extracted_frames)
    return fail(FailureName::kIncompleteSource,
                "原项目的 COLMAP 专用图片不完整或与原始帧不一致，无法安全进行增量补拍");
  return names;
}

// A finished model once had enough pictures: what is wrong with its files has happened since.
Result<> check_registration(const ValidatedBaseProject& source) {
  const auto registration =
      reconstruction::check_sparse_registration(source.sparse_model, source.names.size());
  if (registration) return {};
  const Error& failure = registration.error();
  if (says_nothing_of_files(failure)) return fail(failure);
  Path lost = source.sparse_model;
  for (const char* name : reconstruction::kBinaryModelFiles)
    if (!platform::is_file(source.sparse_model / name)) lost = source.sparse_model / name;
  return fail(named(FailureName::kIncompleteSource, failure.about(lost)));
}

// The model that positions have placed, in the folder of the one that it was made from.
Result<Path> find_placed_model(const ValidatedBaseProject& source, const CancelToken& cancel) {
  const Path placed = gps_model_path(source.paths.colmap_dir);
  const auto identity = reconstruction::hash_sparse_model_files(placed, cancel);
  TRY(cancel.check());
  if (!identity || *identity != source.state.gps->output_identity)
    return fail(FailureName::kIncompleteSource, "Source georeference model identity changed");
  return placed;
}

// New pictures would be placed wrongly beside a model that isn't the one that the run has built.
Result<> check_recorded_model(const PipelineStateFile& state, const Path& model,
                              const CancelToken& cancel) {
  const auto& manifests = state.artifact_manifests.entries;
  const auto record = manifests.find("reconstruction");
  if (record == manifests.end() || gps_checkpoint_usable(state.gps)) return {};
  for (const Path& file : TRY(reconstruction::locate_colmap_model_files(model))) {
    const std::string digest = TRY(sha256_file(file, cancel));
    if (std::ranges::count(record->second.files, digest, &ArtifactFile::sha256) == 0)
      return fail(FailureName::kIncompleteSource, "Source sparse model identity changed");
  }
  return {};
}

// The model's cameras took these pictures, and the database knows them as the model does.
Result<> check_cameras(const ValidatedBaseProject& source,
                       const std::map<std::string, media::PictureSize>& pictures,
                       const CancelToken& cancel) {
  reconstruction::ColmapSparseModel model;
  model.cameras = TRY(reconstruction::read_colmap_cameras(source.sparse_model));
  for (const auto& image : TRY(reconstruction::read_colmap_images(source.sparse_model))) {
    const auto camera = std::ranges::find(model.cameras, image.camera_id,
                                          &reconstruction::ColmapCameraRecord::camera_id);
    if (camera == model.cameras.end())
      return fail(FailureName::kIncompleteSource, "Source image has no camera");
    const auto picture = pictures.find(image.name);
    if (picture == pictures.end() || picture->second.width != camera->width ||
        picture->second.height != camera->height)
      return fail(FailureName::kIncompleteSource, "Source image/camera dimensions differ");
  }
  const auto database = TRY(reconstruction::ColmapDatabase::open_immutable(source.database));
  const auto same = reconstruction::check_sparse_model_against_database(
      database, model, reconstruction::DatabaseUse::kCameras, cancel);
  if (!same && is_named(same.error(), FailureName::kOtherDatabase))
    return fail(FailureName::kIncompleteSource, "Source database/model camera identity differs");
  return same;
}

}  // namespace

Result<ValidatedBaseProject> validate_base_project(const Uuid& project_id,
                                                   const CancelToken& cancel) {
  project::IndexedProject project = TRY(project::load_indexed_project(project_id));
  if (!TRY(verify_project_output(project.folder, project.metadata, cancel)))
    return fail(FailureName::kUnfinishedSource, "只有已完成且结果完整的项目可以进行高清补拍");

  ValidatedBaseProject source;
  source.paths = project::build_project_paths(project.id, project.folder);
  source.metadata = std::move(project.metadata);
  if (!source.metadata.imported) source.state = TRY(load_pipeline_state(source.paths));
  source.database = database_path(source.paths);
  source.sparse_model = authoritative_model(source.paths);
  const bool is_earlier = !source.state.inputs;
  if (is_earlier) TRY(describe_earlier_source(source, cancel));
  source.frames = source.paths.frames_dir;
  source.colmap_frames = source.paths.colmap_frames_dir;
  source.masks = source.paths.masks_dir;
  source.names = TRY(check_state(source.state));
  if (!platform::is_file(source.database))
    return fail(FailureName::kIncompleteSource, "原项目缺少相机重建数据库，无法进行增量补拍");
  if (gps_checkpoint_usable(source.state.gps))
    source.sparse_model = TRY(find_placed_model(source, cancel));
  TRY(check_registration(source));
  TRY(check_recorded_model(source.state, source.sparse_model, cancel));
  TRY(check_cameras(source, TRY(check_prepared_pictures(source.paths, source.state, cancel)),
                    cancel));
  if (is_earlier) TRY(prove_earlier_source(source, cancel));
  return source;
}

}  // namespace torvane::pipeline
