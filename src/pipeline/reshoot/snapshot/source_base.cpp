#include "pipeline/reshoot/snapshot/source_base.h"

#include "base/sha256.h"
#include "pipeline/reshoot/snapshot/snapshot.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapSparseModel;
using reconstruction::kBinaryModelFiles;

// Read, and proved to be the one that the manifest names.
Result<ColmapSparseModel> load_frozen_model(const Path& snapshot, const ReshootSnapshotV3& manifest,
                                            const CancelToken& cancel) {
  ColmapSparseModel model =
      TRY(reconstruction::load_validated_sparse_model(snapshot / kSnapshotModel));
  for (const SnapshotAsset& asset : manifest.assets)
    if (asset.role == SnapshotAssetRole::kSparseModel) TRY(verify_asset(snapshot, asset, cancel));
  return model;
}

Result<> install_model(const ColmapSparseModel& model, const Path& staging, const Path& target) {
  TRY(reconstruction::write_colmap_model_binary(model, staging));
  return platform::install_new(staging, target);
}

Result<> check_model(const ColmapSparseModel& model, const Path& target) {
  if (!TRY(platform::link_status(target)).is_folder())
    return fail("Unsafe reshoot model recovery target");
  const std::vector<std::string> names = TRY(platform::list_folder(target));
  if (names.size() != kBinaryModelFiles.size())
    return fail("Reshoot model recovery target has unexpected content");
  for (const char* name : kBinaryModelFiles)
    if (std::ranges::count(names, name) == 0)
      return fail("Reshoot model recovery target is incomplete");
  const auto found = reconstruction::load_validated_sparse_model(target);
  if (!found || *found != model)
    return fail("Reshoot database recovery target has unexpected content");
  return {};
}

Result<> install_database(const Path& snapshot, const SnapshotAsset& database, const Path& staging,
                          const Path& target, const CancelToken& cancel) {
  TRY(platform::copy_new(snapshot / database.relative_path, staging, cancel));
  if (TRY(sha256_file(staging, cancel)) != database.sha256)
    return fail("Reshoot database snapshot changed during copy");
  return platform::install_new(staging, target);
}

Result<> check_database(const SnapshotAsset& database, const Path& target,
                        const CancelToken& cancel) {
  if (!TRY(platform::link_status(target)).is_regular())
    return fail("Unsafe reshoot database recovery target");
  if (TRY(sha256_file(target, cancel)) != database.sha256)
    return fail("Reshoot database recovery target has unexpected content");
  return {};
}

// SQLite would take them for changes that belong to the database.
Result<> check_no_sidecars(const Path& database) {
  for (const Path& sidecar : database_sidecars(database))
    if (platform::path_exists(sidecar))
      return fail("Reshoot base database has an unexpected sidecar");
  return {};
}

}  // namespace

Path base_model(const project::ProjectPaths& paths) { return paths.colmap_dir / "base-model"; }
Path base_database(const project::ProjectPaths& paths) {
  return paths.colmap_dir / "base-database.db";
}

Result<> restore_reshoot_base(const project::ProjectPaths& paths,
                              const std::optional<std::string>& snapshot_identity,
                              const CancelToken& cancel) {
  const Path snapshot = paths.work_dir / kReshootSnapshotFolder;
  const ReshootSnapshotV3 manifest = TRY(validate_reshoot_snapshot(snapshot));
  if (manifest.content_identity != snapshot_identity) return snapshot_changed_error();
  const SnapshotAsset* database = find_asset(manifest, kSnapshotDatabase);
  if (!database) return fail("Reshoot source snapshot has no database");

  TRY(platform::create_folders(paths.colmap_dir));
  const Path staging = paths.colmap_dir / ".database-base-recovery";
  TRY(platform::remove_tree(staging));  // of a run that was killed
  TRY(platform::create_new_folder(staging));
  const auto restore = [&]() -> Result<> {
    const ColmapSparseModel model = TRY(load_frozen_model(snapshot, manifest, cancel));
    const Path model_target = base_model(paths), database_target = base_database(paths);
    TRY(check_no_sidecars(database_target));
    TRY(platform::path_exists(database_target)
            ? check_database(*database, database_target, cancel)
            : install_database(snapshot, *database, staging / "database", database_target, cancel));
    return platform::path_exists(model_target)
               ? check_model(model, model_target)
               : install_model(model, staging / "model", model_target);
  };
  const auto restored = restore();
  (void)platform::remove_tree(staging);
  return restored;
}

}  // namespace torvane::pipeline
