// What is open of finished models: one preview, one save of edits and one export at a time. All
// commands on models meet here.
//
// A command that opens, closes or changes something holds `operation`. Who reads a project's edits
// together with its model, or saves them, holds `model`, which is taken after it. The sessions
// themselves are behind `sessions`, held only to look at them and to change them, and taken last.
#pragma once

#include <memory>
#include <mutex>

#include "base/cancel_token.h"
#include "platform/files.h"
#include "reconstruction/splats/editing.h"

namespace torvane::commands {

struct PreviewSession {
  Uuid project_id;
  std::vector<Path> staged;  // files that the page may load, in the project's preview folder
  // Of a model that lies outside its project: the page reads it in pieces, with the token.
  std::optional<Uuid> read_token;
  Path external_model;
  platform::FileStamp external_stamp;
};

struct EditSaveSession {
  Uuid edit_id;
  Uuid project_id;
  std::optional<reconstruction::GaussianCrop> crop;
  uint64_t base_revision = 0;
  uint64_t splat_count = 0;
};

enum class ExportKind { kModel, kHtml, kVideo };

// Whoever works on an export holds it, too: its temporary files go with the last one.
struct ExportSession {
  virtual ~ExportSession() = default;

  ExportKind kind;
  Uuid export_id;
  Uuid project_id;
  CancelToken cancel;
  // An agent's needs nothing of the window. Models are opened, edited and left there meanwhile.
  bool for_agent = false;
  // Both behind `sessions`.
  bool committing = false;  // on its last command, which ends it even if the model is left
  bool finishing = false;   // too late to cancel

 protected:
  ExportSession(ExportKind kind, const Uuid& project_id);
};

class OpenModels {
 public:
  std::mutex operation;
  std::mutex model;

  std::mutex sessions;
  std::optional<PreviewSession> preview;
  std::optional<EditSaveSession> edit_save;
  std::shared_ptr<ExportSession> exporting;

  // The rest takes `sessions` itself.

  std::optional<Uuid> shown();  // the project whose preview is open
  bool shows(const Uuid& project_id) { return shown() == project_id; }
  bool exports(const Uuid& project_id);
  // An export needs the model as it is shown.
  bool keeps_shown();
  std::optional<ExportKind> running_export();
  // "已有导出正在进行" while the user exports the project's model as a file.
  Result<> check_no_model_export(const Uuid& project_id);

  // The open export of this kind and id, or nothing.
  template <class Session>
  std::shared_ptr<Session> find_export(ExportKind kind, const Uuid& export_id) {
    std::lock_guard lock(sessions);
    if (!exporting || exporting->kind != kind || exporting->export_id != export_id) return nullptr;
    return std::static_pointer_cast<Session>(exporting);
  }
  // False when another one is open.
  bool open_export(std::shared_ptr<ExportSession> session);
  void close_export(const Uuid& export_id);
  // False for an export that is over, or that another command commits.
  bool begin_committing(const std::shared_ptr<ExportSession>& session);
  // From here on the export can't be cancelled any more. Fails when it was already.
  Result<> begin_finishing(ExportSession& session);
  // Ends the export unless it is about to be finished: "模型正在发布，请等待完成". One that is
  // being committed ends with its command. One that has ended is no failure.
  Result<> cancel_export(ExportKind kind, const Uuid& export_id);
};

}  // namespace torvane::commands
