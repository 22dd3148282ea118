// The exports of agents. The page in the program's window encodes them, as it does for the user,
// and one at a time. Each is remembered, whatever becomes of the window.
//
// All calls may come from any thread. The lock here is taken before those of open models, and never
// held while an export's session is ended.
#pragma once

#include <atomic>
#include <mutex>
#include <thread>

#include "mcp/exports/export_jobs.h"
#include "tasks/task_service.h"

namespace torvane::mcp {

// What the page is told.
struct ModelExportWork {
  Uuid export_id, executor_id, session_id, project_id;
  reconstruction::ModelFormat format = reconstruction::ModelFormat::kPly;
  reconstruction::GaussianTransform transform;
  uint64_t edit_revision = 0;
  static const json::Type& json();
};
enum class ExportAction { kConfirm, kCancel };
ENUM_NAMES(ExportAction, "confirm", "cancel");
struct ModelExportControl {
  ExportAction action = ExportAction::kCancel;
  Uuid export_id, executor_id;
  std::optional<uint64_t> confirmation_id;  // the question that was answered with yes
  static const json::Type& json();
};

// The program's one way of exporting a model, which the user has too.
struct DesktopExports {
  struct Session {
    Uuid id;
    reconstruction::GaussianTransform transform;
    uint64_t edit_revision = 0;
  };
  std::function<bool()> is_busy;  // with anybody's export
  // For the project's model with the edits that are saved.
  std::function<Result<Session>(const Uuid& project_id, reconstruction::ModelFormat format)> begin;
  // Leaves nothing of it, unless it has its file already.
  std::function<void(const Uuid& session_id)> end;
  std::function<void(const ModelExportWork&)> send_work;
  std::function<void(const ModelExportControl&)> send_control;
};

struct StartExport {
  Uuid project_id;
  ExportFormat format = ExportFormat::kPly;
  std::string client_request_id;  // the same one never makes a second file
  static const json::Type& json();
};

class ModelExports {
 public:
  // The page has `patience` to begin.
  explicit ModelExports(DesktopExports desktop,
                        std::chrono::milliseconds patience = std::chrono::seconds(10))
      : desktop_(std::move(desktop)), patience_(patience) {}

  // For agents. Each gives the export as it is then.
  ServiceResult<ExportJob> start(const StartExport& request, tasks::TaskService& tasks);
  ServiceResult<ExportJob> find(const Uuid& export_id);
  // The user's answer to the question that is open.
  ServiceResult<ExportJob> answer(const Uuid& export_id, uint64_t confirmation_id, bool accepted);
  ServiceResult<ExportJob> cancel(const Uuid& export_id);
  struct Status {
    bool has_page = false;  // that encodes
    bool is_busy = false;
    std::optional<ExportJob> active;
  };
  ServiceResult<Status> status();

  // For the page that encodes. A new one takes the place of the one before, whose work is over.
  ServiceResult<> page_is_ready(const Uuid& executor_id);
  ServiceResult<> page_has_left(const Uuid& executor_id);
  ServiceResult<> update(const ExecutorUpdate& update);
  // `publish` puts the finished file in its place and describes it; nobody can cancel meanwhile. It
  // isn't called for an export that is over.
  Result<> complete(const Uuid& session_id, const std::function<Result<json::Value>()>& publish);

  // The user needs what an export holds, or is about to delete this project. One whose question
  // nobody has answered yet ends.
  void make_room(const std::optional<Uuid>& project = {});

  // For the window: it begins to load a page, so the one before is gone ...
  void page_begins() { ++page_; }
  // ... and so is what that one was at. This may take a moment.
  void retire_old_page();
  // The window is closed.
  void retire_page();

 private:
  using Lock = std::unique_lock<std::mutex>;

  ServiceResult<Lock> open();  // the lock, with the jobs loaded
  bool has_page() const { return executor_ && executor_page_ == page_; }
  ServiceResult<> check_free(const StartExport& request, tasks::TaskService& tasks);
  ServiceResult<> replace_page(Lock lock, const std::optional<Uuid>& executor_id);
  ServiceResult<> fail_export(const Uuid& export_id, std::string_view code,
                              std::string_view message);
  void expect_page_to_begin(const Uuid& export_id);

  const DesktopExports desktop_;
  const std::chrono::milliseconds patience_;
  std::atomic<uint64_t> page_ = 0;  // counts the pages that the window has loaded

  std::mutex mutex_;  // over the next members
  ExportJobs jobs_;
  std::optional<Uuid> executor_;  // the page that encodes
  uint64_t executor_page_ = 0;

  std::mutex watch_;  // over the last one
  std::jthread watchdog_;
};

}  // namespace torvane::mcp
