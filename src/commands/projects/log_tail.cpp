#include "commands/projects/log_tail.h"

#include <deque>

#include "activity/redaction.h"
#include "activity/registered_log.h"
#include "base/text.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::commands {

JSON_RECORD(TaskLogLine, required("source", &TaskLogLine::source),
            required("message", &TaskLogLine::message));

namespace {

constexpr uint64_t kMostBytesOfFile = 65'536;
constexpr size_t kMostLines = 500;
constexpr size_t kMostBytes = 262'144;
constexpr size_t kMostEntries = 4096;
constexpr size_t kDeepest = 8;

struct LogFile {
  Path path;
  platform::FileStatus status;
};

class LogFolder {
 public:
  // Oldest first.
  static Result<std::vector<LogFile>> files(const Path& logs) {
    LogFolder folder;
    TRY(folder.visit(logs, 0));
    std::ranges::sort(folder.files_, {}, [](const LogFile& file) {
      return std::pair(file.status.modified, file.path);
    });
    return std::move(folder.files_);
  }

 private:
  Result<> visit(const Path& folder, size_t depth) {
    for (const std::string& name : TRY(platform::list_folder(folder))) {
      if (++entries_ > kMostEntries) return fail("too many log files");
      const Path path = folder / name;
      const auto status = TRY(platform::link_status(path));
      if (status.kind == platform::FileKind::kLink) return fail("a log is a link");
      if (status.is_folder()) {
        if (depth < kDeepest) TRY(visit(path, depth + 1));
      } else if (status.is_regular() && path.extension() == ".log" &&
                 !name.starts_with("activity-")) {
        files_.push_back({path, status});
      }
    }
    return {};
  }

  std::vector<LogFile> files_;
  size_t entries_ = 0;
};

}  // namespace

Result<std::vector<TaskLogLine>> read_log_tail(const Path& project_folder,
                                               const std::vector<std::string>& private_tokens) {
  const Path logs = TRY(platform::real_path(project_folder)) / "logs";
  const auto status = platform::link_status(logs);
  if (!status && status.error().is_not_found()) return std::vector<TaskLogLine>();
  if (!TRY(status).is_folder()) return fail("the folder of logs is a link");

  std::deque<TaskLogLine> tail;
  size_t bytes = 0;
  for (const LogFile& log : TRY(LogFolder::files(logs))) {
    const std::string source = shown(log.path.lexically_relative(logs));
    const std::string text = activity::redact_log_text(
        TRY(activity::read_last_lines(TRY(platform::File::open(log.path)), kMostBytesOfFile)),
        private_tokens);
    for (const std::string_view line : lines(text)) {
      if (line.empty()) continue;
      tail.push_back({source, std::string(line)});
      bytes += line.size();
      while (tail.size() > kMostLines || bytes > kMostBytes) {
        bytes -= tail.front().message.size();
        tail.pop_front();
      }
    }
  }
  return std::vector<TaskLogLine>(std::move_iterator(tail.begin()), std::move_iterator(tail.end()));
}

}  // namespace torvane::commands
