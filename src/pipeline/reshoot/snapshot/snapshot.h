// The snapshot of a finished project that a run adds captures to: work/reshoot-snapshot-v3 of the
// run's own project. Its files are copies, read-only once it is there, and it is never changed. So
// whatever becomes of the source project meanwhile, the run goes on from what it began with.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"
#include "pipeline/reshoot/snapshot/snapshot_record.h"
#include "pipeline/state/reshoot_state.h"

namespace torvane::pipeline {

// In a snapshot.
inline constexpr std::string_view kSnapshotModel = "colmap/sparse";
inline constexpr std::string_view kSnapshotDatabase = "colmap/database.db";
inline constexpr std::string_view kSnapshotPly = "training/init-source.ply";
inline constexpr std::string_view kSnapshotContext = "source/context.json";

// Hears of each finished file, one after another, and how many there are.
using SnapshotProgress = std::function<void(uint64_t done, uint64_t total)>;

// Reads the manifest and proves that it agrees with itself. No other file is opened.
Result<ReshootSnapshotV3> validate_reshoot_snapshot(const Path& folder);
// Reads every file: the snapshot holds exactly what its manifest says.
Result<ReshootSnapshotV3> verify_reshoot_snapshot_assets(const Path& folder,
                                                         const CancelToken& cancel = {},
                                                         const SnapshotProgress& progress = {});
// Verifies the snapshot that a run goes on from; `identity` is what it knows of it, if
// anything. Fails as `damaged_copy_error` says.
Result<ReshootSnapshotV3> verify_own_snapshot(const Path& folder,
                                              const std::optional<std::string>& identity,
                                              const CancelToken& cancel,
                                              const SnapshotProgress& progress = {});

// Null when there is none.
const SnapshotAsset* find_asset(const ReshootSnapshotV3& snapshot, std::string_view relative_path);
// The asset is a regular file, and still the one of the manifest.
Result<> verify_asset(const Path& folder, const SnapshotAsset& asset, const CancelToken& cancel);

// The one form in which paths stand in a manifest: plain names with "/" between them.
Result<std::string> normalize_snapshot_relative_path(std::string_view path);
// Two paths that are the same where letter case doesn't count.
bool has_repeated_paths(const std::vector<std::string>& paths);

// Of all that is frozen.
Result<std::string> snapshot_content_identity(const ReshootSnapshotV3& snapshot);
// Of the sparse model alone: it stays when only pictures or splats change.
std::string reshoot_coordinate_frame_id(const std::vector<SnapshotAsset>& assets);
// Sets what the manifest tells of the model in the snapshot.
Result<> describe_model(const Path& folder, ReshootSnapshotV3& snapshot);

// A disk that can't be read, or a cancelled run.
bool says_nothing_of_files(const Error& failure);

std::unexpected<Error> snapshot_changed_error();
// What a run took from the source project is damaged, and there is no other copy: the user is told
// what to do. A failure that says nothing of files stays what it is.
std::unexpected<Error> damaged_copy_error(const Error& failure);

}  // namespace torvane::pipeline
