#include "pipeline/reshoot/snapshot/snapshot.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"
#include "json/file.h"
#include "json/json.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

Result<> check_assets(const std::vector<SnapshotAsset>& assets) {
  std::vector<std::string> paths;
  for (const SnapshotAsset& asset : assets) {
    paths.push_back(TRY(normalize_snapshot_relative_path(asset.relative_path)));
    if (paths.back() != asset.relative_path || !is_sha256(asset.sha256))
      return fail("Reshoot snapshot manifest contains an invalid asset");
  }
  if (has_repeated_paths(paths)) return fail("Reshoot snapshot manifest contains an invalid asset");
  return {};
}

bool is_among_assets(const SnapshotPly& ply, const std::vector<SnapshotAsset>& assets) {
  return std::ranges::any_of(assets, [&](const SnapshotAsset& asset) {
    return asset.role == SnapshotAssetRole::kSourcePly &&
           asset.relative_path == ply.relative_path && asset.sha256 == ply.sha256 &&
           asset.file_size == ply.file_size;
  });
}

}  // namespace

std::unexpected<Error> snapshot_changed_error() {
  return fail("Reshoot source snapshot identity changed");
}

Result<std::string> normalize_snapshot_relative_path(std::string_view path) {
  std::string plain(path);
  std::ranges::replace(plain, '\\', '/');
  const bool is_plain =
      !plain.empty() && !plain.starts_with('/') && plain.find_first_of("\n\r") == std::string::npos;
  std::vector<std::string_view> names = split(plain, '/');
  std::erase(names, "");
  if (!is_plain || !std::ranges::all_of(names, is_plain_component))
    return fail(Error::unsupported_path(Path(path)));
  return join(names, "/");
}

bool has_repeated_paths(const std::vector<std::string>& paths) {
  std::set<std::string> seen;
  return !std::ranges::all_of(
      paths, [&](const std::string& path) { return seen.insert(lower_ascii(path)).second; });
}

const SnapshotAsset* find_asset(const ReshootSnapshotV3& snapshot, std::string_view relative_path) {
  const auto found =
      std::ranges::find(snapshot.assets, relative_path, &SnapshotAsset::relative_path);
  return found == snapshot.assets.end() ? nullptr : &*found;
}

Result<std::string> snapshot_content_identity(const ReshootSnapshotV3& snapshot) {
  return sha256_text(fmt::format("[{},{},{},{}]", TRY(json::compact_text(snapshot.assets)),
                                 TRY(json::compact_text(snapshot.cameras)),
                                 TRY(json::compact_text(snapshot.registered_images)),
                                 TRY(json::compact_text(snapshot.source_ply))));
}

std::string reshoot_coordinate_frame_id(const std::vector<SnapshotAsset>& assets) {
  Sha256 identity;
  identity.add("kestrano-reshoot-coordinate-frame-v1");
  for (const SnapshotAsset& asset : assets) {
    if (asset.role != SnapshotAssetRole::kSparseModel) continue;
    identity.add(asset.relative_path);
    identity.add(asset.sha256);
  }
  return "colmap-sha256:" + identity.hex();
}

Result<> describe_model(const Path& folder, ReshootSnapshotV3& snapshot) {
  const Path model = folder / kSnapshotModel;
  snapshot.cameras.clear();
  snapshot.registered_images.clear();
  snapshot.has_erp = false;
  for (const auto& camera : TRY(reconstruction::read_colmap_cameras(model))) {
    snapshot.cameras.push_back({.id = camera.camera_id,
                                .model_id = static_cast<int32_t>(camera.model_id),
                                .model = std::string(camera.layout().name),
                                .width = camera.width,
                                .height = camera.height,
                                .params = camera.params});
    snapshot.has_erp |= camera.is_equirectangular();
  }
  for (const auto& image : TRY(reconstruction::read_colmap_images(model)))
    snapshot.registered_images.push_back({image.image_id, image.camera_id, image.name});
  return {};
}

Result<ReshootSnapshotV3> validate_reshoot_snapshot(const Path& folder) {
  ReshootSnapshotV3 snapshot = TRY(json::read_file<ReshootSnapshotV3>(folder / "snapshot.json"));
  if (snapshot.version != 3 || snapshot.assets.empty() ||
      trim(snapshot.coordinate_frame_id).empty() || snapshot.content_identity.size() != 64)
    return fail("Reshoot snapshot manifest is invalid or unsupported");
  TRY(check_assets(snapshot.assets));
  if (snapshot.source_ply && !is_among_assets(*snapshot.source_ply, snapshot.assets))
    return fail("Reshoot snapshot source PLY identity is inconsistent");
  return snapshot;
}

Result<> verify_asset(const Path& folder, const SnapshotAsset& asset, const CancelToken& cancel) {
  const Path file = folder / asset.relative_path;
  const platform::FileStatus status = TRY(platform::link_status(file));
  if (!status.is_regular() || status.size != asset.file_size)
    return fail("Reshoot snapshot asset is missing or changed");
  if (TRY(sha256_file(file, cancel)) != lower_ascii(asset.sha256))
    return fail("Reshoot snapshot asset content has changed");
  return {};
}

Result<ReshootSnapshotV3> verify_reshoot_snapshot_assets(const Path& folder,
                                                         const CancelToken& cancel,
                                                         const SnapshotProgress& progress) {
  const ReshootSnapshotV3 snapshot = TRY(validate_reshoot_snapshot(folder));
  std::mutex reporting;
  uint64_t done = 0;
  TRY(parallel_for(snapshot.assets.size(), cancel, [&](size_t i) -> Result<> {
    TRY(verify_asset(folder, snapshot.assets[i], cancel));
    const std::lock_guard lock(reporting);
    if (progress) progress(++done, snapshot.assets.size());
    return {};
  }));
  if (TRY(snapshot_content_identity(snapshot)) != snapshot.content_identity)
    return fail("Reshoot snapshot content identity does not match its manifest");

  ReshootSnapshotV3 found;
  TRY(describe_model(folder, found));
  if (found.cameras != snapshot.cameras || found.registered_images != snapshot.registered_images ||
      found.has_erp != snapshot.has_erp)
    return fail("Reshoot snapshot COLMAP model does not match its manifest");
  if (const auto& ply = snapshot.source_ply) {
    const auto model = TRY(reconstruction::check_brush_output_ply(folder / ply->relative_path));
    if (model.file_size != ply->file_size || model.splat_count != ply->splat_count)
      return fail("Reshoot snapshot source PLY no longer matches its manifest");
  }
  return snapshot;
}

Result<ReshootSnapshotV3> verify_own_snapshot(const Path& folder,
                                              const std::optional<std::string>& identity,
                                              const CancelToken& cancel,
                                              const SnapshotProgress& progress) {
  const auto verify = [&]() -> Result<ReshootSnapshotV3> {
    ReshootSnapshotV3 snapshot = TRY(verify_reshoot_snapshot_assets(folder, cancel, progress));
    if (identity && identity != snapshot.content_identity) return snapshot_changed_error();
    return snapshot;
  };
  auto verified = verify();
  if (!verified) return damaged_copy_error(verified.error());
  return verified;
}

bool says_nothing_of_files(const Error& failure) {
  return failure.is_cancelled() || (failure.io_kind() && !failure.is_not_found());
}

std::unexpected<Error> damaged_copy_error(const Error& failure) {
  if (says_nothing_of_files(failure)) return fail(failure);
  return fail(FailureName::kDamagedCopy,
              "原项目的副本已损坏，无法继续。原项目保持不变，请重新把新素材添加到原项目。\n" +
                  failure.detail());
}

}  // namespace torvane::pipeline
