#include "pipeline/artifacts/file_fingerprints.h"

#include "base/sha256.h"
#include "base/threads.h"
#include "json/json.h"
#include "platform/files.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

// The digest of a file that hasn't been touched since.
std::optional<std::string> known_digest(const ArtifactManifest* earlier, const ArtifactFile& file) {
  if (!earlier) return {};
  const auto known = std::ranges::lower_bound(earlier->files, file.relative_path, {},
                                              &ArtifactFile::relative_path);
  if (known == earlier->files.end() || known->relative_path != file.relative_path ||
      known->file_size != file.file_size || known->modified_nanos != file.modified_nanos)
    return {};
  return known->sha256;
}

}  // namespace

Result<ArtifactFile> fingerprint_artifact_file(const Path& project_folder, const Path& file,
                                               const CancelToken& cancel,
                                               const KnownDigests& known) {
  TRY(cancel.check());
  const platform::FileStatus status = TRY(platform::link_status(file));
  if (!status.is_regular()) return fail(Error::unsupported_path(file));

  ArtifactFile result{
      .relative_path = shown(TRY(project::resolve_in_project(project_folder, file))),
      .file_size = status.size};
  if (const auto since_1970 = status.modified.time_since_epoch().count(); since_1970 >= 0)
    result.modified_nanos = since_1970;
  result.sha256 = known_digest(known.earlier, result);
  if (result.sha256) {
    known.read.remember(status, *result.sha256);
    return result;
  }
  auto digest = known.read.of(file, known.reading.value_or(cancel));
  if (digest) {
    result.sha256 = *std::move(digest);
  } else if (!known.reading || !digest.error().is_cancelled()) {
    return fail(digest.error());
  }
  return result;
}

Result<std::vector<ArtifactFile>> fingerprint_artifact_files(const Path& project_folder,
                                                             const std::vector<Path>& files,
                                                             const CancelToken& cancel,
                                                             const KnownDigests& known) {
  std::vector<ArtifactFile> fingerprints(files.size());
  TRY(parallel_for(files.size(), cancel, [&](size_t i) -> Result<> {
    fingerprints[i] = TRY(fingerprint_artifact_file(project_folder, files[i], cancel, known));
    return {};
  }));
  return fingerprints;
}

bool has_same_content(const ArtifactFile& stored, const ArtifactFile& fresh) {
  return stored.relative_path == fresh.relative_path && stored.file_size == fresh.file_size &&
         (!stored.sha256 || stored.sha256 == fresh.sha256);
}

Result<ArtifactManifest> build_artifact_manifest(std::string attempt_id,
                                                 std::string upstream_identity,
                                                 uint64_t expected_count,
                                                 std::optional<std::string> semantic_identity,
                                                 std::vector<ArtifactFile> files) {
  std::ranges::stable_sort(files, {}, &ArtifactFile::relative_path);
  const std::string identified =
      fmt::format("[{},{},{},{}]", TRY(json::compact_text(upstream_identity)), expected_count,
                  TRY(json::compact_text(semantic_identity)), TRY(json::compact_text(files)));
  return ArtifactManifest{.attempt_id = std::move(attempt_id),
                          .upstream_identity = std::move(upstream_identity),
                          .expected_count = expected_count,
                          .semantic_identity = std::move(semantic_identity),
                          .artifact_identity = sha256_text(identified),
                          .files = std::move(files)};
}

bool manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh) {
  return !stored.artifact_identity.empty() && stored.upstream_identity == fresh.upstream_identity &&
         stored.expected_count == fresh.expected_count &&
         stored.semantic_identity == fresh.semantic_identity &&
         std::ranges::equal(stored.files, fresh.files, has_same_content);
}

bool database_manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh) {
  if (stored.upstream_identity != fresh.upstream_identity ||
      stored.expected_count != fresh.expected_count ||
      !std::ranges::equal(stored.files, fresh.files, {}, &ArtifactFile::relative_path,
                          &ArtifactFile::relative_path))
    return false;
  if (stored.semantic_identity && stored.semantic_identity == fresh.semantic_identity) return true;
  const auto same_content = [](const ArtifactFile& a, const ArtifactFile& b) {
    return a.sha256 && has_same_content(a, b);
  };
  return !stored.files.empty() && std::ranges::equal(stored.files, fresh.files, same_content);
}

}  // namespace torvane::pipeline
