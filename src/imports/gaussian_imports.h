// From a splat model that the user has to a project: picked, looked at, read by the page, and
// decoded by it where it is no plain PLY. One import at a time, and never beside a generation.
//
// Pages name everything by ids that are given out here; they never name a path.
#pragma once

#include <chrono>
#include <map>
#include <mutex>

#include "base/service_error.h"
#include "imports/import_requests.h"
#include "imports/model_scan.h"
#include "pipeline/project_list/project_summary.h"

namespace torvane::imports {

struct ImportSession;

// What would begin a generation says so meanwhile.
inline constexpr const char* kImportFirst = "已有 Gaussian 导入正在进行，请等待完成后再启动任务";

struct BegunImport {
  Uuid import_id;
  FoundModel model;
};

class GaussianImports {
 public:
  // What keeps generations from beginning, as long as it is held; or why there is one.
  using HoldGenerations = std::function<ServiceResult<std::shared_ptr<const void>>()>;

  explicit GaussianImports(HoldGenerations hold_generations)
      : hold_generations_(std::move(hold_generations)) {}

  // Remembered for ten minutes.
  Uuid select(const Path& picked);
  Result<Path> selected(const Uuid& selection_id, std::string_view when_gone);
  // What was found can be begun for as long as the program runs: the user may wait for a
  // generation.
  Result<std::pair<Uuid, FoundModels>> probe(const Uuid& selection_id, const CancelToken& cancel);

  Result<BegunImport> begin(const BeginGaussianImportRequest& request);

  // Pieces of at most 1,024,000 bytes, of the model's files ...
  Result<std::string> read(const Uuid& import_id, const std::string& file, uint64_t offset,
                           uint64_t length);
  // ... and of the PLY that the page makes of it, in their order. Gives how many bytes there are.
  Result<uint64_t> write(const Uuid& import_id, std::optional<uint64_t> offset,
                         std::string_view bytes);

  // Whatever happens, the import is over then, and after a failure nothing is left of it.
  Result<pipeline::ProjectSummary> complete(const CompleteGaussianImportRequest& request);
  // An import that has ended is no failure.
  void cancel(const Uuid& import_id);
  // For a page that has gone: nobody else knows the import's id.
  void cancel_running();
  // Refuses in these words while an import goes on.
  ServiceResult<> check_none_runs(const char* words = kImportFirst);

  // For an imported project that has lost its copy of the model: the way of an import, from the
  // same source, which complete() ends by giving the project its model back. The edits stay.
  Result<BegunImport> begin_restoration(const Uuid& project_id, const CancelToken& cancel);
  // For an imported project whose source has moved: its model is the selected one from now on, when
  // it is the same.
  Result<pipeline::ProjectSummary> relink(const Uuid& project_id, const Uuid& selection_id,
                                          const CancelToken& cancel);

 private:
  struct Selection {
    std::chrono::steady_clock::time_point time;
    Path picked;
  };

  std::shared_ptr<ImportSession> find(const Uuid& import_id);
  // Both under the mutex. The folder is the one that the project will lie in, or does.
  Result<std::shared_ptr<const void>> hold_all_others() const;
  Result<BegunImport> open(std::shared_ptr<ImportSession> session, const Path& folder);

  const HoldGenerations hold_generations_;
  std::mutex mutex_;  // over the members below
  std::map<Uuid, Selection> selections_;
  std::map<Uuid, FoundModels> probes_;
  std::shared_ptr<ImportSession> session_;
};

}  // namespace torvane::imports
