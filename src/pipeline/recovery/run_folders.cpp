#include "pipeline/recovery/run_folders.h"

#include "pipeline/artifacts/file_fingerprints.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

// Any of the recorded files in `work` is still there as a run of this project has left it, with the
// very time at which that was. When the folder was copied, only the content tells: nobody else has
// what COLMAP has computed, while pictures may be anybody's.
bool finds_recorded_work(const Run& run) {
  for (const auto& [name, stage] : run.state.artifact_manifests.entries) {
    for (const ArtifactFile& recorded : stage.files) {
      if (!recorded.relative_path.starts_with("work/")) continue;
      const auto found =
          fingerprint_artifact_file(run.paths.root, run.paths.root / recorded.relative_path,
                                    run.cancel(), {.earlier = &stage});
      if (!found || !has_same_content(recorded, *found)) continue;
      if (found->modified_nanos == recorded.modified_nanos ||
          (recorded.sha256 && recorded.relative_path.starts_with("work/colmap/")))
        return true;
    }
  }
  return false;
}

}  // namespace

Result<> restore_run_folders(const Run& run, PreparationLog& log) {
  for (const std::string& change :
       TRY(project::restore_working_folders(run.paths, [&] { return finds_recorded_work(run); })))
    log.write("operation=restore_working_folders " + change);
  return {};
}

}  // namespace torvane::pipeline
