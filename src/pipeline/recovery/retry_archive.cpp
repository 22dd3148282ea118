#include "pipeline/recovery/retry_archive.h"

#include "pipeline/state/run_documents.h"
#include "platform/random.h"

namespace torvane::pipeline {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kArchivable[] = {"gps",
                                            "brush",
                                            "masks",
                                            "colmap",
                                            "frames",
                                            "inputs",
                                            "joint-bridge",
                                            "colmap_frames",
                                            "panorama-training",
                                            "undistorted-training",
                                            "sphere-training-model",
                                            "sphere-training-images",
                                            "ordinary-training-model"};

bool is_held_by_others(const Error& error) {
  return error.io_kind() == IoKind::kResourceBusy || error.io_kind() == IoKind::kExecutableFileBusy;
}

}  // namespace

Result<> move_to_archive(const Path& from, const Path& to, const CancelToken& cancel,
                         const std::function<Result<>(const Path&, const Path&)>& move) {
  for (const auto wait : {50ms, 150ms, 350ms}) {
    TRY(cancel.check());
    const auto moved = move(from, to);
    if (moved || !is_held_by_others(moved.error())) return moved;
    cancel.wait_for(wait);
  }
  TRY(cancel.check());
  return move(from, to);
}

Result<> archive_retry_caches(Run& run, PreparationLog& log) {
  std::vector<std::string>& pending = run.state.retry_cache_pending;
  if (pending.empty()) return {};
  const Path archive = run.paths.work_dir / "cache-archive" /
                       ("generation-policy-" + platform::random_uuid().text());
  TRY(log.step(PreparationStep::kCreateRetryArchive, "cache_archive_directory", "",
               [&] { return platform::create_folders(archive); }));
  while (!pending.empty()) {
    const std::string folder = pending.back();
    if (std::ranges::count(kArchivable, folder) == 0) return fail("Invalid retry cache entry");
    if (const Path source = run.paths.work_dir / folder; platform::path_exists(source))
      TRY(log.step(PreparationStep::kArchiveRetryCache, "cache_entry", folder, [&] {
        return move_to_archive(source, archive / folder, run.cancel(), platform::move_new);
      }));
    pending.pop_back();
    TRY(log.step(PreparationStep::kWriteRetryArchiveProgress, "project_state", folder,
                 [&] { return save_pipeline_state(run.paths, run.state); }));
  }
  return {};
}

}  // namespace torvane::pipeline
