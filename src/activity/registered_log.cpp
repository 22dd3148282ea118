#include "activity/registered_log.h"

#include "base/sha256.h"
#include "base/text.h"
#include "json/record.h"

namespace torvane::activity {

JSON_RECORD(RegisteredLog, required("source", &RegisteredLog::source),
            required("path", &RegisteredLog::path), required("root", &RegisteredLog::root),
            required("file_id", &RegisteredLog::file_id), required("start", &RegisteredLog::start),
            nullable("end", &RegisteredLog::end), sparse("activity", &RegisteredLog::activity),
            sparse("activity_complete", &RegisteredLog::activity_complete));

namespace {

constexpr const char* kDenied = "LOG_ACCESS_DENIED";
constexpr size_t kLongestSource = 64;

std::string free_key(const RunLogs& logs, const RegisteredLog& log) {
  if (!logs.contains(log.source)) return log.source;
  const Path name =
      is_inside(log.path, log.root) ? log.path.lexically_relative(log.root) : log.path;
  const std::string longer = log.source + '-' + sha256_text(shown(name)).substr(0, 12);
  std::string key = longer;
  for (int n = 1; logs.contains(key); ++n) key = fmt::format("{}-{}", longer, n);
  return key;
}

}  // namespace

// Earlier versions have put the name of its device before it, which a disk doesn't keep.
bool is_file_of(const RegisteredLog& log, std::string_view identity) {
  return log.file_id == identity || log.file_id.ends_with(fmt::format(":{}", identity));
}

ServiceResult<RegisteredLog> describe_log_file(const Path& logs_folder, const Path& file,
                                               uint64_t start) {
  const Path root = TRY(platform::real_path(logs_folder));
  if (!is_inside(root, TRY(platform::real_path(tidy(logs_folder).parent_path()))))
    return fail(kDenied, "日志目录不属于项目");
  const Path path = TRY(platform::real_path(file));
  const platform::File opened = TRY(open_registered_log(root, path));
  const std::string stem = path.stem();
  if (stem.size() > kLongestSource) return fail("INVALID_LOG_SOURCE", "日志来源名称过长");
  // The task's record could not be saved with it.
  if (!is_utf8(path.native())) return fail("INVALID_LOG_SOURCE", "这个名称含有无法识别的字符");
  std::string identity = TRY(opened.identity());
  return RegisteredLog{
      .source = stem, .path = path, .root = root, .file_id = std::move(identity), .start = start};
}

void register_run_log(RunLogs& logs, RegisteredLog log) {
  for (auto& [key, earlier] : logs) {
    if (!same_path(earlier.path, log.path)) continue;
    log.source = key;
    if (is_file_of(earlier, log.file_id)) {
      log.start = std::min(log.start, earlier.start);
      if (!log.end) log.end = earlier.end;
    }
    earlier = std::move(log);
    return;
  }
  log.source = free_key(logs, log);
  logs.emplace(log.source, std::move(log));
}

void close_run_logs(RunLogs& logs) {
  for (auto& [key, log] : logs) {
    if (log.end) continue;
    const auto file = open_registered_log(log.root, log.path);
    if (!file || !is_file_of(log, file->identity().value_or(""))) continue;
    if (const auto status = file->status()) log.end = std::max(status->size, log.start);
  }
}

ServiceResult<platform::File> open_registered_log(const Path& root, const Path& path) {
  if (!same_path(TRY(platform::real_path(root)), root))
    return fail(kDenied, "登记的日志目录身份发生变化");
  platform::File file = TRY(platform::File::open(path));
  const Path real = TRY(platform::real_path(path));
  if (!is_inside(real, root) || !TRY(file.status()).is_regular())
    return fail(kDenied, "日志文件不属于该任务");
  // The name may have been given to another file since it was opened.
  if (TRY(TRY(platform::File::open(real)).identity()) != TRY(file.identity()))
    return fail(kDenied, "日志文件身份发生变化");
  return file;
}

Result<std::string> read_last_lines(const platform::File& file, uint64_t most_bytes) {
  const uint64_t size = TRY(file.status()).size;
  const uint64_t begin = size - std::min(size, most_bytes);
  std::string text(size - begin, '\0');
  text.resize(TRY(file.read_at(begin, text)));
  text = to_utf8(text);
  if (begin > 0)
    text.erase(0, text.find('\n') == std::string::npos ? text.size() : text.find('\n') + 1);
  return text;
}

std::optional<LogTail> read_registered_log_tail(const RegisteredLog& log, uint64_t end,
                                                uint64_t bytes, size_t lines) {
  if (bytes == 0 || lines == 0 || end < log.start) return std::nullopt;
  const auto file = open_registered_log(log.root, log.path);
  if (!file || !is_file_of(log, file->identity().value_or(""))) return std::nullopt;

  const uint64_t begin = std::max(log.start, end - std::min(end, bytes));
  std::string window(end - begin, '\0');
  if (file->read_at(begin, window) != window.size()) return std::nullopt;
  std::string text = to_utf8(window);
  const bool cut = begin > log.start;
  if (cut) text.erase(0, text.find('\n') == std::string::npos ? text.size() : text.find('\n') + 1);

  std::vector<std::string_view> kept = torvane::lines(text);
  const bool too_many = kept.size() > lines;
  if (too_many) kept.erase(kept.begin(), kept.end() - static_cast<std::ptrdiff_t>(lines));
  std::string tail = join(kept, "\n");
  // Replaced bytes are longer than they were.
  const bool too_long = tail.size() > bytes;
  while (tail.size() > bytes) tail.erase(0, std::min(tail.find('\n'), tail.size() - 1) + 1);
  return LogTail{std::move(tail), cut || too_many || too_long};
}

}  // namespace torvane::activity
