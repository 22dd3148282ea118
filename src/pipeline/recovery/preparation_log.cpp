#include "pipeline/recovery/preparation_log.h"

#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "platform/random.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

// Names from documents could hold anything.
std::string_view token(std::string_view text) {
  const auto is_plain = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
           c == '_';
  };
  if (text.empty()) return "none";
  return text.size() <= 64 && std::ranges::all_of(text, is_plain) ? text : "unknown";
}

template <class T>
std::string or_none(const std::optional<T>& value) {
  return value ? fmt::format("{}", *value) : "none";
}

}  // namespace

PreparationLog::PreparationLog(const project::ProjectPaths& paths, process::ProcessObserver events)
    : project_(paths.root),
      folder_(paths.logs_dir),
      events_(std::move(events)),
      id_(platform::random_uuid().text()) {}

Result<> PreparationLog::step(PreparationStep step, std::string_view role, std::string_view cache,
                              const std::function<Result<>()>& work) {
  const auto tell = [&](std::string_view status, const Error* error) {
    const auto kind = error ? error->io_kind() : std::nullopt;
    write(fmt::format(
        "status={} operation={} path_role={} cache={} error_kind={} os_error={} io_substep={}",
        status, name_of(step), token(role), token(cache), kind ? name_of(*kind) : "none",
        or_none(error ? error->os_error() : std::nullopt),
        or_none(error ? error->context_value("io_substep") : std::nullopt)));
  };
  tell("started", nullptr);
  const auto done = work();
  tell(done ? "completed" : "failed", done ? nullptr : &done.error());
  if (done || done.error().is_cancelled()) return done;
  std::string context = fmt::format("重试准备上下文：{}{}; path_role={}", kPreparationKey,
                                    name_of(step), token(role));
  if (!cache.empty()) context += fmt::format("; cache={}", token(cache));
  return fail(done.error().with_context(context));
}

void PreparationLog::write(std::string_view text) {
  // Where a link stands in their place, somebody else's file would grow.
  if (!platform::path_exists(folder_) && platform::is_folder(project_))
    (void)platform::create_folders(folder_);
  const auto folder = platform::link_status(folder_);
  if (!folder || !folder->is_folder()) return;
  const Path file = folder_ / "retry-preparation.log";
  const auto known = platform::link_status(file);
  if (known ? !known->is_regular() : !known.error().is_not_found()) return;
  const auto log = platform::File::append(file);
  if (!log) return;
  if (!announced_ && events_)
    events_(process::LogOpened{.path = file, .start = known ? known->size : 0});
  announced_ = true;
  std::string time = time_text(now());
  time.replace(time.size() - 1, 1, "+00:00");
  (void)log->write(fmt::format("{} preparation_id={} {}\n", time, id_, text));
}

Result<ProjectDocuments> read_project_documents(const project::ProjectPaths& paths,
                                                PreparationLog& log) {
  ProjectDocuments documents;
  TRY(log.step(PreparationStep::kReadRetryProject, "project_metadata", "", [&]() -> Result<> {
    documents.project = TRY(project::read_verified_metadata(paths.root, paths.id));
    return {};
  }));
  TRY(log.step(PreparationStep::kReadRetryState, "project_state", "", [&]() -> Result<> {
    documents.state = TRY(load_pipeline_state(paths));
    return {};
  }));
  TRY(check_versions(documents.state));
  return documents;
}

}  // namespace torvane::pipeline
