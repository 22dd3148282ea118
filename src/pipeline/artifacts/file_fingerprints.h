// Fingerprints of what a stage has made, taken from the files and compared with those of an earlier
// run: a stage whose fresh manifest equals the kept one need not run again.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"
#include "base/sqlite_retry.h"
#include "pipeline/state/artifact_manifest.h"
#include "platform/file_digest.h"

namespace torvane::pipeline {

// What spares reading files again.
struct KnownDigests {
  const ArtifactManifest* earlier = nullptr;  // of files that have the size and time that it tells
  platform::FileDigests read = {};            // of files that were read by whatever name
  // Once it is cancelled, nothing more is read, and files whose digest isn't known have none.
  std::optional<CancelToken> reading = {};
};

// Of a regular file in the project folder; a link, a folder and a file that only seems to lie there
// are refused.
Result<ArtifactFile> fingerprint_artifact_file(const Path& project_folder, const Path& file,
                                               const CancelToken& cancel,
                                               const KnownDigests& known = {});
Result<std::vector<ArtifactFile>> fingerprint_artifact_files(const Path& project_folder,
                                                             const std::vector<Path>& files,
                                                             const CancelToken& cancel,
                                                             const KnownDigests& known = {});

// A file that was copied has another time and is still the same. Earlier versions kept no digest of
// pictures: there the size decides.
bool has_same_content(const ArtifactFile& stored, const ArtifactFile& fresh);

// Sorts the files and computes the manifest's own identity, which covers everything but the run.
Result<ArtifactManifest> build_artifact_manifest(std::string attempt_id,
                                                 std::string upstream_identity,
                                                 uint64_t expected_count,
                                                 std::optional<std::string> semantic_identity,
                                                 std::vector<ArtifactFile> files);

// Whether a stage has still made what the stored manifest tells.
bool manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh);
// Whether COLMAP's features or matches are still those of the manifest. Earlier ones know only the
// file.
bool database_manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh);

// What became of a manifest: nothing when its files are missing or damaged, so that the stage has
// to run again, else the manifest or the failure. A cancelled run is always cancelled.
template <class T>
Result<std::optional<T>> normalize_artifact_result(Result<T> built, const CancelToken& cancel) {
  TRY(cancel.check());
  if (built) return *std::move(built);
  // What makes a database unusable makes every file so.
  if (means_unusable_file(built.error())) return std::nullopt;
  return fail(built.error());
}

}  // namespace torvane::pipeline
