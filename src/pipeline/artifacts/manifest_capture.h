// The manifests that a checkpoint keeps, taken after every stage. What hasn't changed since the
// last time is not read again.
#pragma once

#include "pipeline/artifacts/stage_manifests.h"

namespace torvane::pipeline {

class ManifestCapture {
 public:
  // Of all stages that the state calls finished, and of the captures that are prepared. Fails while
  // folders wait for the archive, and when a file changes meanwhile. Once `reading` is cancelled,
  // pictures that weren't read yet are kept without a digest.
  Result<std::map<std::string, ArtifactManifest>> capture(
      const project::ProjectPaths& paths, const PipelineStateFile& state,
      const std::string& attempt_id, const CancelToken& cancel,
      const platform::FileDigests& digests = {}, const std::optional<CancelToken>& reading = {});

 private:
  // Files and folders below some paths, as they were when the manifest was taken.
  using Files = std::vector<std::pair<Path, platform::FileStatus>>;
  struct Taken {
    Files files;
    ArtifactManifest manifest;
  };

  static Result<Files> list(std::vector<Path> paths, const CancelToken& cancel);
  Result<ArtifactManifest> take(const char* stage, const std::vector<Path>& paths,
                                const ManifestRequest& request,
                                const std::function<Result<ArtifactManifest>()>& build);

  std::map<std::string, Taken> taken_;
};

}  // namespace torvane::pipeline
