#include "base/error.h"

#include <fmt/format.h>

#include <cerrno>
#include <system_error>

#include "base/engine_failure.h"
#include "base/failure_name.h"
#include "base/text.h"

namespace torvane {
namespace {

IoKind kind_of_errno(int os_error) {
  switch (os_error) {
    case ENOENT:
      return IoKind::kNotFound;
    case EACCES:
    case EPERM:
      return IoKind::kPermissionDenied;
    case ECONNREFUSED:
      return IoKind::kConnectionRefused;
    case ECONNRESET:
      return IoKind::kConnectionReset;
    case EHOSTUNREACH:
      return IoKind::kHostUnreachable;
    case ENETUNREACH:
      return IoKind::kNetworkUnreachable;
    case ECONNABORTED:
      return IoKind::kConnectionAborted;
    case ENOTCONN:
      return IoKind::kNotConnected;
    case EADDRINUSE:
      return IoKind::kAddrInUse;
    case EADDRNOTAVAIL:
      return IoKind::kAddrNotAvailable;
    case ENETDOWN:
      return IoKind::kNetworkDown;
    case EPIPE:
      return IoKind::kBrokenPipe;
    case EEXIST:
      return IoKind::kAlreadyExists;
    case EAGAIN:
      return IoKind::kWouldBlock;
    case ENOTDIR:
      return IoKind::kNotADirectory;
    case EISDIR:
      return IoKind::kIsADirectory;
    case ENOTEMPTY:
      return IoKind::kDirectoryNotEmpty;
    case EROFS:
      return IoKind::kReadOnlyFilesystem;
    case ELOOP:
      return IoKind::kFilesystemLoop;
    case ESTALE:
      return IoKind::kStaleNetworkFileHandle;
    case EINVAL:
      return IoKind::kInvalidInput;
    case ETIMEDOUT:
      return IoKind::kTimedOut;
    case ENOSPC:
      return IoKind::kStorageFull;
    case ESPIPE:
      return IoKind::kNotSeekable;
    case EDQUOT:
      return IoKind::kQuotaExceeded;
    case EFBIG:
      return IoKind::kFileTooLarge;
    case EBUSY:
      return IoKind::kResourceBusy;
    case ETXTBSY:
      return IoKind::kExecutableFileBusy;
    case EDEADLK:
      return IoKind::kDeadlock;
    case EXDEV:
      return IoKind::kCrossesDevices;
    case EMLINK:
      return IoKind::kTooManyLinks;
    case ENAMETOOLONG:
      return IoKind::kInvalidFilename;
    case E2BIG:
      return IoKind::kArgumentListTooLong;
    case EINTR:
      return IoKind::kInterrupted;
    case ENOSYS:
    case EOPNOTSUPP:
      return IoKind::kUnsupported;
    case ENOMEM:
      return IoKind::kOutOfMemory;
    case EINPROGRESS:
      return IoKind::kInProgress;
    case EMFILE:
    case ENFILE:
      return IoKind::kTooManyOpenFiles;
    case EIO:
      return IoKind::kInputOutputError;
    default:
      return IoKind::kUncategorized;
  }
}

std::string_view introduction(Error::Kind kind) {
  switch (kind) {
    case Error::Kind::kColmapDisabled:
      return "暂不支持导入 COLMAP 文件或文件夹。";
    case Error::Kind::kUnsupportedInput:
      return "不支持所选文件或文件夹，请选择当前入口支持的文件类型。";
    case Error::Kind::kEngineMissing:
      return "找不到本地处理引擎：";
    case Error::Kind::kEngineStart:
      return "本地处理引擎无法启动：";
    case Error::Kind::kEngineTimeout:
      return "本地处理引擎没有响应：";
    case Error::Kind::kInvalidVideo:
      return "视频无效：";
    case Error::Kind::kUnsupportedPath:
      return "不支持的文件路径：";
    case Error::Kind::kCancelled:
      return "任务已取消";
    case Error::Kind::kProcessFailed:
    case Error::Kind::kDamaged:
      return "外部进程执行失败：";
    case Error::Kind::kColmapAttempt:
      return "";
    case Error::Kind::kUnsupportedEngineVersion:
      return "当前引擎版本不支持安全接入：";
    case Error::Kind::kIo:
      return "文件读写失败：";
    case Error::Kind::kUnparsableOutput:
      return "无法解析引擎输出：";
  }
  return "";
}

// What the kind alone says.
std::optional<FailureName> name_of_kind(const Error& error) {
  switch (error.kind()) {
    case Error::Kind::kCancelled:
      return FailureName::kCancelled;
    case Error::Kind::kUnsupportedInput:
      return error.file().empty() ? FailureName::kNoCapture : FailureName::kUnusableFile;
    case Error::Kind::kUnsupportedPath:
      return FailureName::kUnusableFile;
    case Error::Kind::kEngineMissing:
      return FailureName::kMissingEngine;
    case Error::Kind::kEngineStart:
      return FailureName::kBrokenEngine;
    default:
      return std::nullopt;
  }
}

std::string_view name_of_failure(const EngineFailure& failure) {
  if (failure.final_export) return name_of(FailureName::kModelNotSaved);
  return failure.failure_class ? name_of(*failure.failure_class)
                               : name_of(FailureName::kEngineFailed);
}

void add_lines(std::string& text, std::string_view lines) {
  if (!text.empty()) text += '\n';
  text += lines;
}

}  // namespace

std::optional<IoKind> io_kind_of_words(std::string_view words) {
  static const auto known = [] {
    std::map<std::string, IoKind, std::less<>> kinds;
    for (int number = 1; number < 134; ++number)
      kinds.emplace(std::system_category().message(number), kind_of_errno(number));
    return kinds;
  }();
  const auto found = known.find(words);
  return found == known.end() ? std::nullopt : std::optional(found->second);
}

template <class Change>
Error Error::changed(Change change) const {
  Body body = *body_;
  change(body);
  return Error(std::move(body));
}

Error Error::of(Kind kind, std::string detail) {
  return Error({.kind = kind, .detail = std::move(detail)});
}

Error Error::coded(std::string code, std::string words) {
  const std::string detail = words.empty() ? code : fmt::format("{}: {}", code, words);
  return Error({.kind = Kind::kProcessFailed,
                .detail = detail,
                .code = std::move(code),
                .facts = {.words = std::move(words)}});
}

Error Error::unsupported_path(const Path& path) {
  return of(Kind::kUnsupportedPath, shown(path)).about(path);
}

Error Error::engine_start(std::string_view engine, std::string_view reason) {
  return of(Kind::kEngineStart, fmt::format("{}（{}）", engine, reason));
}

Error Error::engine_timeout(std::string_view engine, std::chrono::milliseconds limit) {
  const double seconds = std::chrono::duration<double>(limit).count();
  return of(
      Kind::kEngineTimeout,
      fmt::format("{}（{:g} 秒内没有完成）。请确认素材所在的磁盘可以读取，关闭占用电脑的其他程"
                  "序，然后重试。",
                  engine, seconds));
}

Error Error::engine_failed(EngineFailure failure) {
  return of(Kind::kColmapAttempt).with_engine_failure(std::move(failure));
}

Error Error::io(int os_error, Path file) {
  return Error({.kind = Kind::kIo,
                .detail = std::system_category().message(os_error),
                .file = std::move(file),
                .io_kind = kind_of_errno(os_error),
                .os_error = os_error});
}

Error Error::io(IoKind kind, std::string text) {
  return Error({.kind = Kind::kIo, .detail = std::move(text), .io_kind = kind});
}

Error Error::unparsable(std::string text, size_t line, size_t column) {
  return Error(
      {.kind = Kind::kUnparsableOutput, .detail = std::move(text), .line = line, .column = column});
}

Error Error::with_context(std::string_view lines) const {
  return changed([&](Body& body) { add_lines(body.context, lines); });
}

Error Error::with_engine_failure(EngineFailure failure) const {
  return changed([&](Body& body) {
    body.detail = failure.text();
    body.engine_failure = std::make_shared<const EngineFailure>(std::move(failure));
  });
}

Error Error::with_io_context(std::string_view lines) const {
  return kind() == Kind::kIo ? with_context(lines) : *this;
}

Error Error::with_advice(std::string_view words) const {
  return changed([&](Body& body) { add_lines(body.facts.advice, words); });
}

Error Error::known_as(std::string_view name) const {
  return changed([&](Body& body) { body.facts.names.emplace_back(name); });
}

Error Error::about(const Path& file) const {
  return this->file().empty() ? changed([&](Body& body) { body.file = file; }) : *this;
}

Error Error::with_facts(const FailureFacts& facts) const {
  const Error error = facts.file.empty() ? *this : about(facts.file);
  return error.changed([&](Body& body) {
    std::ranges::copy(facts.names, std::back_inserter(body.facts.names));
    if (!facts.words.empty()) body.facts.words = facts.words;
    if (!facts.advice.empty()) add_lines(body.facts.advice, facts.advice);
  });
}

std::string Error::message_text() const {
  return fmt::format("{}{}", introduction(kind()), detail());
}

std::string Error::text() const {
  return context().empty() ? message_text() : fmt::format("{}\n{}", message_text(), context());
}

FailureFacts Error::facts() const {
  FailureFacts facts = body_->facts;
  std::vector<std::string>& names = facts.names;
  // Nearly all that is read in this way is the program's own.
  if (kind() == Kind::kUnparsableOutput && names.empty())
    names.emplace_back(name_of(FailureName::kDamagedDocument));
  if (!code().empty()) names.push_back(code());
  if (const auto name = name_of_kind(*this)) names.emplace_back(name_of(*name));
  if (const auto kind = io_kind(); kind && kind != IoKind::kOther)
    names.emplace_back(name_of(*kind));
  if (const EngineFailure* failure = engine_failure()) {
    names.emplace_back(name_of_failure(*failure));
    std::ranges::copy(failure->names, std::back_inserter(names));
  }
  // Nobody needs to know that these are messages, or of files.
  if (facts.words.empty() &&
      (kind() == Kind::kProcessFailed || kind() == Kind::kDamaged || kind() == Kind::kIo))
    facts.words = detail().substr(0, detail().find('\n'));
  facts.file = shown(file());
  return facts;
}

std::optional<std::string_view> Error::context_value(std::string_view key) const {
  for (std::string_view line : split(context(), '\n'))
    if (line.size() > key.size() && line.starts_with(key) && line[key.size()] == '=')
      return line.substr(key.size() + 1);
  return std::nullopt;
}

std::optional<IoKind> Error::io_kind() const {
  if (kind() != Kind::kIo) return std::nullopt;
  return body_->io_kind;
}

std::optional<int> Error::os_error() const {
  if (kind() != Kind::kIo || body_->os_error == 0) return std::nullopt;
  return body_->os_error;
}

}  // namespace torvane
