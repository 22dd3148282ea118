#include "pipeline/recovery/run_folders.h"

#include "pipeline/artifacts/file_fingerprints.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

// Any of the recorded files in `work` is still there as a run of this project has left it, with the
// very time at which that was.
bool finds_recorded_work(const Run& run) {
  const auto is_there = [&](const ArtifactFile& recorded) {
    if (!recorded.relative_path.starts_with("work/")) return false;
    const auto found = fingerprint_artifact_file(
        run.paths.root, run.paths.root / recorded.relative_path, false, run.cancel());
    return found && found->relative_path == recorded.relative_path &&
           found->file_size == recorded.file_size &&
           found->modified_nanos == recorded.modified_nanos;
  };
  return std::ranges::any_of(run.state.artifact_manifests.entries, [&](const auto& stage) {
    return std::ranges::any_of(stage.second.files, is_there);
  });
}

}  // namespace

Result<> restore_run_folders(const Run& run, PreparationLog& log) {
  for (const std::string& change :
       TRY(project::restore_working_folders(run.paths, [&] { return finds_recorded_work(run); })))
    log.write("operation=restore_working_folders " + change);
  return {};
}

}  // namespace torvane::pipeline
