// What a run does before its first stage with the work of earlier ones, told step by step in the
// project's logs/retry-preparation.log. A step that fails says so in its error, too.
#pragma once

#include "json/type.h"
#include "pipeline/run/run.h"

namespace torvane::pipeline {

enum class PreparationStep {
  kReadRetryProject,
  kReadRetryState,
  kWriteRetryReuseBarrier,
  kCreateRetryArchive,
  kArchiveRetryCache,
  kWriteRetryArchiveProgress,
  kRecoverWorkingDatabase,
};
ENUM_NAMES(PreparationStep, "read_retry_project", "read_retry_state", "write_retry_reuse_barrier",
           "create_retry_archive", "archive_retry_cache", "write_retry_archive_progress",
           "recover_working_database");

// A step that has failed stands behind it in a line of its error's context, and more behind that:
// "...=read_retry_state; path_role=project_state".
inline constexpr std::string_view kPreparationKey = "retry_preparation_operation=";

class PreparationLog {
 public:
  explicit PreparationLog(const Run& run) : PreparationLog(run.paths, run.context.events) {}
  // Before there is a run. The observer hears where the log begins.
  explicit PreparationLog(const project::ProjectPaths& paths, process::ProcessObserver events = {});

  // Does the work and tells how it went. `role` says what kind of file it is about, `cache` which
  // folder below work/.
  Result<> step(PreparationStep step, std::string_view role, std::string_view cache,
                const std::function<Result<>()>& work);
  // One more line. Logging never fails a run.
  void write(std::string_view text);
  const std::string& id() const { return id_; }

 private:
  const Path project_, folder_;
  const process::ProcessObserver events_;
  const std::string id_;  // in every line of this preparation
  bool announced_ = false;
};

// What a project that is about to be worked in says of itself. Both are read as steps.
struct ProjectDocuments {
  project::ProjectMetadata project;
  PipelineStateFile state;
};
Result<ProjectDocuments> read_project_documents(const project::ProjectPaths& paths,
                                                PreparationLog& log);

}  // namespace torvane::pipeline
