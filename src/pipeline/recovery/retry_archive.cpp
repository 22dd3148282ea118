#include "pipeline/recovery/retry_archive.h"

#include "json/json.h"
#include "json/record.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"

namespace torvane::pipeline {

JSON_RECORD(RetryCacheEntryInfo, required("fileType", &RetryCacheEntryInfo::file_type),
            required("length", &RetryCacheEntryInfo::length),
            required("readonly", &RetryCacheEntryInfo::readonly),
            required("windowsAttributes", &RetryCacheEntryInfo::windows_attributes));

JSON_RECORD(RetryArchiveIo, required("operation", &RetryArchiveIo::operation),
            required("pathRole", &RetryArchiveIo::path_role),
            required("outcome", &RetryArchiveIo::outcome),
            required("attempt", &RetryArchiveIo::attempt),
            required("elapsedMs", &RetryArchiveIo::elapsed_ms),
            nullable("waitMs", &RetryArchiveIo::wait_ms),
            nullable("errorKind", &RetryArchiveIo::error_kind),
            nullable("osError", &RetryArchiveIo::os_error),
            nullable("source", &RetryArchiveIo::source),
            nullable("destination", &RetryArchiveIo::destination));

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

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

void add_failure(RetryArchiveIo& io, const Error& error) {
  io.error_kind = error.io_kind();
  io.os_error = error.os_error();
}

// Nothing when it isn't there.
Result<std::optional<RetryCacheEntryInfo>> inspect_retry_cache(const Path& path, const char* role,
                                                               const ArchiveObserver& observer) {
  constexpr uint32_t kReadonly = 0x01, kFolder = 0x10, kNormal = 0x80;
  const auto start = Clock::now();
  const auto status = platform::link_status(path);
  RetryArchiveIo io{.operation = "inspect_retry_cache",
                    .path_role = role,
                    .outcome = status                          ? "completed"
                               : status.error().is_not_found() ? "not_found"
                                                               : "failed",
                    .elapsed_ms = milliseconds_since(start)};
  if (status) {
    using std::filesystem::perms;
    std::error_code ignored;
    const perms rights = std::filesystem::symlink_status(path, ignored).permissions();
    const bool readonly = (rights & perms::owner_write) == perms::none;
    const bool is_link = status->kind == platform::FileKind::kLink;
    io.source = RetryCacheEntryInfo{
        .file_type = is_link               ? "symlink"
                     : status->is_folder() ? "directory"
                                           : "file",
        .length = status->size,
        .readonly = readonly,
        .windows_attributes = (status->is_folder() ? kFolder : 0) | (readonly ? kReadonly : 0)};
    if (io.source->windows_attributes == 0) io.source->windows_attributes = kNormal;
  } else {
    add_failure(io, status.error());
  }
  observer(io);
  if (!status && !status.error().is_not_found()) return fail(status.error());
  return io.source;
}

}  // namespace

Result<> move_to_archive(const Path& from, const Path& to, const CancelToken& cancel,
                         const ArchiveObserver& observer,
                         const std::function<Result<>(const Path&, const Path&)>& move) {
  constexpr std::chrono::milliseconds kWaits[] = {50ms, 150ms, 350ms};
  RetryArchiveIo io{.path_role = "cache_entry"};
  io.source = TRY(inspect_retry_cache(from, "cache_entry", observer));
  io.destination = TRY(inspect_retry_cache(to, "cache_archive_entry", observer));
  const auto start = Clock::now();
  for (;; ++io.attempt) {
    TRY(cancel.check());
    const auto attempt = Clock::now();
    const auto moved = move(from, to);
    RetryArchiveIo tried = io;
    tried.operation = "rename_retry_cache";
    tried.outcome = moved ? "completed" : "failed";
    tried.elapsed_ms = milliseconds_since(attempt);
    if (!moved) add_failure(tried, moved.error());
    observer(tried);
    if (moved || !is_held_by_others(moved.error()) || io.attempt > std::size(kWaits)) return moved;

    const auto wait = kWaits[io.attempt - 1];
    tried.operation = "wait_retry_cache_sharing_conflict";
    tried.outcome = "scheduled";
    tried.elapsed_ms = milliseconds_since(start);
    tried.wait_ms = wait.count();
    tried.source.reset();
    tried.destination.reset();
    observer(tried);
    cancel.wait_for(wait);
  }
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
    const ArchiveObserver observer = [&](const RetryArchiveIo& io) {
      if (const auto text = json::compact_text(io))
        log.write(fmt::format("cache={} archiveIo={}", folder, *text));
    };
    const Path source = run.paths.work_dir / folder;
    bool is_there = false;
    TRY(log.step(PreparationStep::kArchiveRetryCache, "cache_entry", folder, [&]() -> Result<> {
      is_there = TRY(inspect_retry_cache(source, "cache_entry", observer)).has_value();
      return {};
    }));
    if (is_there)
      TRY(log.step(PreparationStep::kArchiveRetryCache, "cache_entry", folder, [&] {
        return move_to_archive(source, archive / folder, run.cancel(), observer,
                               platform::move_new);
      }));
    pending.pop_back();
    TRY(log.step(PreparationStep::kWriteRetryArchiveProgress, "project_state", folder,
                 [&] { return save_pipeline_state(run.paths, run.state); }));
  }
  return {};
}

}  // namespace torvane::pipeline
