#include "pipeline/artifacts/file_fingerprints.h"

#include "base/sha256.h"
#include "json/json.h"
#include "platform/files.h"
#include "project/working_folders.h"

namespace torvane::pipeline {

Result<ArtifactFile> fingerprint_artifact_file(const Path& project_folder, const Path& file,
                                               bool with_sha256, const CancelToken& cancel) {
  TRY(cancel.check());
  const platform::FileStatus status = TRY(platform::link_status(file));
  if (!status.is_regular()) return fail(Error::unsupported_path(file));

  ArtifactFile result{
      .relative_path = shown(TRY(project::resolve_in_project(project_folder, file))),
      .file_size = status.size};
  if (const auto since_1970 = status.modified.time_since_epoch().count(); since_1970 >= 0)
    result.modified_nanos = since_1970;
  if (with_sha256) result.sha256 = TRY(sha256_file(file, cancel));
  return result;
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

bool database_manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh) {
  if (stored.upstream_identity != fresh.upstream_identity ||
      stored.expected_count != fresh.expected_count ||
      !std::ranges::equal(stored.files, fresh.files, {}, &ArtifactFile::relative_path,
                          &ArtifactFile::relative_path))
    return false;
  if (stored.semantic_identity && stored.semantic_identity == fresh.semantic_identity) return true;
  const auto same_content = [](const ArtifactFile& a, const ArtifactFile& b) {
    return a.sha256 && a.sha256 == b.sha256 && a.file_size == b.file_size;
  };
  return !stored.files.empty() && std::ranges::equal(stored.files, fresh.files, same_content);
}

}  // namespace torvane::pipeline
