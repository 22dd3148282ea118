#include "base/error.h"

#include <fmt/format.h>

#include <cerrno>
#include <system_error>

#include "base/engine_failure.h"
#include "base/text.h"

namespace torvane {
namespace {

constexpr std::string_view kMessagePrefix = "外部进程执行失败：";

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
      return kMessagePrefix;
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

void add_lines(std::string& text, std::string_view lines) {
  if (!text.empty()) text += '\n';
  text += lines;
}

}  // namespace

Error Error::of(Kind kind, std::string detail) {
  // A shown text that comes in again as a message would carry the prefix twice.
  if (kind == Kind::kProcessFailed && detail.starts_with(kMessagePrefix))
    detail.erase(0, kMessagePrefix.size());
  return Error({.kind = kind, .detail = std::move(detail)});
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
  std::string text = failure.text();
  return Error({.kind = Kind::kColmapAttempt,
                .detail = std::move(text),
                .engine_failure = std::make_shared<const EngineFailure>(std::move(failure))});
}

Error Error::io(int os_error, Path file) {
  return Error({.kind = Kind::kIo,
                .detail = std::system_category().message(os_error),
                .io_kind = kind_of_errno(os_error),
                .os_error = os_error,
                .file = std::move(file)});
}

Error Error::io(IoKind kind, std::string text) {
  return Error({.kind = Kind::kIo, .detail = std::move(text), .io_kind = kind});
}

Error Error::unparsable(std::string text, size_t line, size_t column) {
  return Error(
      {.kind = Kind::kUnparsableOutput, .detail = std::move(text), .line = line, .column = column});
}

Error Error::with_context(std::string_view lines) const {
  Error error = *this;
  add_lines(error.context_, lines);
  return error;
}

Error Error::with_io_context(std::string_view lines) const {
  return kind() == Kind::kIo ? with_context(lines) : *this;
}

Error Error::with_advice(std::string_view words) const {
  Error error = *this;
  add_lines(error.advice_, words);
  return error;
}

Error Error::root() const {
  Error error = *this;
  error.context_.clear();
  error.advice_.clear();
  return error;
}

Error Error::about(const Path& file) const {
  if (!this->file().empty()) return *this;
  Body body = *body_;
  body.file = file;
  Error error(std::move(body));
  error.context_ = context_;
  error.advice_ = advice_;
  return error;
}

std::string Error::text() const {
  std::string text(introduction(kind()));
  text += detail();
  for (const std::string& lines : {advice_, context_})
    if (!lines.empty()) text += '\n' + lines;
  return text;
}

std::optional<std::string_view> Error::context_value(std::string_view key) const {
  for (std::string_view line : split(context_, '\n'))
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
