#include "pipeline/reshoot/snapshot/snapshot_creation.h"

#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/random.h"
#include "project/document.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

using Files = std::vector<SnapshotSourceFile>;

Result<Files> list_files(const SnapshotRequest& request) {
  Files files = request.files;
  for (const Path& file : TRY(reconstruction::locate_colmap_model_files(request.sparse_model)))
    files.push_back({.source = file,
                     .destination = fmt::format("{}/{}", kSnapshotModel, shown(file.filename())),
                     .role = SnapshotAssetRole::kSparseModel});
  files.push_back(
      {request.database, std::string(kSnapshotDatabase), SnapshotAssetRole::kColmapDatabase});
  if (request.initialization)
    files.push_back(
        {*request.initialization, std::string(kSnapshotPly), SnapshotAssetRole::kSourcePly});
  std::vector<std::string> destinations;
  for (SnapshotSourceFile& file : files) {
    file.destination = TRY(normalize_snapshot_relative_path(file.destination));
    destinations.push_back(file.destination);
  }
  if (has_repeated_paths(destinations))
    return fail("Reshoot snapshot contains duplicate destination paths");
  return files;
}

// Copies into one folder. Most pictures lie twice in a project, for the trainer and for COLMAP, as
// two names of one file: so they do in the snapshot.
class Copying {
 public:
  Copying(const Path& folder, Files files) : folder_(folder), files_(std::move(files)) {}

  Result<std::vector<SnapshotAsset>> run(const CancelToken& cancel,
                                         const SnapshotProgress& progress) {
    TRY(prepare());
    const auto finish = [&] {
      const std::lock_guard lock(reporting_);
      if (progress) progress(++done_, files_.size());
    };
    std::vector<size_t> originals, names;
    for (size_t i = 0; i < files_.size(); ++i)
      (same_file_[i] == i ? originals : names).push_back(i);
    TRY(parallel_for(originals.size(), cancel, [&](size_t k) -> Result<> {
      const size_t i = originals[k];
      TRY(copy(i, cancel));
      finish();
      return {};
    }));
    for (const size_t i : names) {
      TRY(cancel.check());
      const SnapshotAsset& first = copied_[same_file_[i]];
      TRY(platform::link_or_copy_new(folder_ / first.relative_path, folder_ / files_[i].destination,
                                     cancel));
      copied_[i] = {files_[i].role, files_[i].destination, first.sha256, first.file_size};
      finish();
    }
    std::ranges::stable_sort(copied_, {}, [](const SnapshotAsset& asset) {
      return std::tie(asset.role, asset.relative_path);
    });
    return std::move(copied_);
  }

 private:
  Result<> prepare() {
    std::map<std::pair<uint64_t, uint64_t>, size_t> known;
    for (size_t i = 0; i < files_.size(); ++i) {
      const platform::FileStatus status = TRY(platform::link_status(files_[i].source));
      if (!status.is_regular()) return fail(Error::unsupported_path(files_[i].source));
      same_file_.push_back(known.try_emplace({status.device, status.inode}, i).first->second);
      TRY(platform::create_folders((folder_ / files_[i].destination).parent_path()));
    }
    copied_.resize(files_.size());
    return {};
  }

  Result<> copy(size_t i, const CancelToken& cancel) {
    const Path target = folder_ / files_[i].destination;
    TRY(platform::copy_new(files_[i].source, target, cancel));
    copied_[i].role = files_[i].role;
    copied_[i].relative_path = files_[i].destination;
    copied_[i].sha256 = TRY(sha256_file(target, cancel));
    copied_[i].file_size = TRY(platform::link_status(target)).size;
    return {};
  }

  const Path& folder_;
  const Files files_;
  std::vector<size_t> same_file_;  // for each file the first one that is the same
  std::vector<SnapshotAsset> copied_;
  std::mutex reporting_;
  uint64_t done_ = 0;
};

Result<SnapshotPly> describe_ply(const Path& folder, const SnapshotAsset& asset) {
  const auto model = TRY(reconstruction::check_brush_output_ply(folder / asset.relative_path));
  return SnapshotPly{.relative_path = asset.relative_path,
                     .sha256 = asset.sha256,
                     .file_size = model.file_size,
                     .splat_count = model.splat_count,
                     .sh_degree = model.sh_degree};
}

Result<ReshootSnapshotV3> fill(const Path& folder, const SnapshotRequest& request,
                               const CancelToken& cancel, const SnapshotProgress& progress) {
  ReshootSnapshotV3 snapshot{.snapshot_id = platform::random_uuid(),
                             .base_project_id = request.base_project_id,
                             .created_at = now()};
  snapshot.assets = TRY(Copying(folder, TRY(list_files(request))).run(cancel, progress));
  if (request.still_unchanged) TRY(request.still_unchanged());
  TRY(describe_model(folder, snapshot));
  if (const SnapshotAsset* ply = find_asset(snapshot, kSnapshotPly))
    snapshot.source_ply = TRY(describe_ply(folder, *ply));
  snapshot.content_identity = TRY(snapshot_content_identity(snapshot));
  snapshot.coordinate_frame_id =
      request.coordinate_frame_id.value_or(reshoot_coordinate_frame_id(snapshot.assets));
  if (trim(snapshot.coordinate_frame_id).empty())
    return fail("Reshoot snapshot coordinate frame id is empty");
  TRY(project::save_json_document(folder / "snapshot.json", snapshot));
  return snapshot;
}

Result<> seal(const Path& folder) {
  for (const std::string& name : TRY(platform::list_folder(folder))) {
    const Path path = folder / name;
    const platform::FileStatus status = TRY(platform::link_status(path));
    if (status.is_folder()) {
      TRY(seal(path));
      continue;
    }
    if (!status.is_regular())
      return fail("Reshoot snapshot contains an unsupported filesystem entry");
    using std::filesystem::perms;
    std::error_code error;
    std::filesystem::permissions(path,
                                 perms::owner_write | perms::group_write | perms::others_write,
                                 std::filesystem::perm_options::remove, error);
    if (error) return fail(Error::io(error.value()));
  }
  return {};
}

// The new snapshot takes its place, unless there is one.
Result<ReshootSnapshotV3> install(const Path& staging, const Path& target,
                                  const ReshootSnapshotV3& snapshot) {
  TRY(seal(staging));
  const auto moved = platform::install_new(staging, target);
  if (moved) return snapshot;
  if (moved.error().io_kind() != IoKind::kAlreadyExists) return fail(moved.error());
  const ReshootSnapshotV3 existing = TRY(validate_reshoot_snapshot(target));
  if (existing.content_identity != snapshot.content_identity ||
      existing.coordinate_frame_id != snapshot.coordinate_frame_id ||
      existing.base_project_id != snapshot.base_project_id)
    return fail("Reshoot snapshot already exists with different source content");
  TRY(seal(target));
  return existing;
}

}  // namespace

Result<ReshootSnapshotV3> create_reshoot_snapshot(const SnapshotRequest& request,
                                                  const CancelToken& cancel,
                                                  const SnapshotProgress& progress) {
  const Path parent = request.target.parent_path();
  TRY(platform::create_folders(parent));
  const Path staging =
      parent / fmt::format(".reshoot-snapshot-{}.staging", platform::random_uuid().text());
  TRY(platform::create_new_folder(staging));
  auto snapshot = fill(staging, request, cancel, progress);
  if (snapshot) snapshot = install(staging, request.target, *snapshot);
  (void)platform::remove_tree(staging);
  return snapshot;
}

}  // namespace torvane::pipeline
