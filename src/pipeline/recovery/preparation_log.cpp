#include "pipeline/recovery/preparation_log.h"

#include "platform/random.h"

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

PreparationLog::PreparationLog(const Run& run) : run_(run), id_(platform::random_uuid().text()) {}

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
  if (done) return {};
  std::string context = fmt::format("重试准备上下文：retry_preparation_operation={}; path_role={}",
                                    name_of(step), token(role));
  if (!cache.empty()) context += fmt::format("; cache={}", token(cache));
  return fail(done.error().with_io_context(context));
}

void PreparationLog::write(std::string_view text) {
  const Path file = run_.paths.logs_dir / "retry-preparation.log";
  const auto log = platform::File::append(file);
  const auto status = log ? log->status() : fail(log.error());
  if (!status || !status->is_regular()) return;
  if (!announced_ && run_.context.events)
    run_.context.events(process::LogOpened{.path = file, .start = status->size});
  announced_ = true;
  std::string time = time_text(now());
  time.replace(time.size() - 1, 1, "+00:00");
  (void)log->write(fmt::format("{} preparation_id={} {}\n", time, id_, text));
}

}  // namespace torvane::pipeline
