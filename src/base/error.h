// The one error of the library. Every fallible function returns a Result (result.h) that holds it.
//
// An error says what went wrong (kind and payload) and, below that, context lines that the layers
// on its way up have added, mostly key=value. Copies are cheap: an error is immutable and shared.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/enum_names.h"
#include "base/paths.h"

namespace torvane {

struct EngineFailure;

enum class IoKind {
  kNotFound,
  kPermissionDenied,
  kConnectionRefused,
  kConnectionReset,
  kHostUnreachable,
  kNetworkUnreachable,
  kConnectionAborted,
  kNotConnected,
  kAddrInUse,
  kAddrNotAvailable,
  kNetworkDown,
  kBrokenPipe,
  kAlreadyExists,
  kWouldBlock,
  kNotADirectory,
  kIsADirectory,
  kDirectoryNotEmpty,
  kReadOnlyFilesystem,
  kFilesystemLoop,
  kStaleNetworkFileHandle,
  kInvalidInput,
  kInvalidData,
  kTimedOut,
  kWriteZero,
  kStorageFull,
  kNotSeekable,
  kQuotaExceeded,
  kFileTooLarge,
  kResourceBusy,
  kExecutableFileBusy,
  kDeadlock,
  kCrossesDevices,
  kTooManyLinks,
  kInvalidFilename,
  kArgumentListTooLong,
  kInterrupted,
  kUnsupported,
  kUnexpectedEof,
  kOutOfMemory,
  kInProgress,
  kTooManyOpenFiles,
  kInputOutputError,
  kOther,
  kUncategorized,
};
ENUM_NAMES(IoKind, "NotFound", "PermissionDenied", "ConnectionRefused", "ConnectionReset",
           "HostUnreachable", "NetworkUnreachable", "ConnectionAborted", "NotConnected",
           "AddrInUse", "AddrNotAvailable", "NetworkDown", "BrokenPipe", "AlreadyExists",
           "WouldBlock", "NotADirectory", "IsADirectory", "DirectoryNotEmpty", "ReadOnlyFilesystem",
           "FilesystemLoop", "StaleNetworkFileHandle", "InvalidInput", "InvalidData", "TimedOut",
           "WriteZero", "StorageFull", "NotSeekable", "QuotaExceeded", "FileTooLarge",
           "ResourceBusy", "ExecutableFileBusy", "Deadlock", "CrossesDevices", "TooManyLinks",
           "InvalidFilename", "ArgumentListTooLong", "Interrupted", "Unsupported", "UnexpectedEof",
           "OutOfMemory", "InProgress", "TooManyOpenFiles", "InputOutputError", "Other",
           "Uncategorized");

class [[nodiscard]] Error {
 public:
  enum class Kind {
    kColmapDisabled,
    kUnsupportedInput,
    kEngineMissing,
    kEngineStart,
    kEngineTimeout,  // it didn't end in time and was ended
    kInvalidVideo,
    kUnsupportedPath,
    kCancelled,
    kProcessFailed,  // also every plain message
    kDamaged,        // what was read is damaged, missing or inconsistent: it has to be made again
    kColmapAttempt,  // an engine ran and failed; see engine_failure()
    kUnsupportedEngineVersion,
    kIo,
    kUnparsableOutput,
  };

  // An error whose payload is one text (any kind but the ones with a function of their own).
  static Error of(Kind kind, std::string detail = {});
  // A plain message. Where callers look for a machine code, the message is that code.
  static Error message(std::string text) { return of(Kind::kProcessFailed, std::move(text)); }
  static Error damaged(std::string text) { return of(Kind::kDamaged, std::move(text)); }
  static Error cancelled() { return of(Kind::kCancelled); }
  static Error unsupported_path(const Path& path);
  static Error engine_start(std::string_view engine, std::string_view reason);
  static Error engine_timeout(std::string_view engine, std::chrono::milliseconds limit);
  static Error engine_failed(EngineFailure failure);
  static Error io(int os_error, Path file = {});
  static Error io(IoKind kind, std::string text);
  // line and column count from 1; 0 when unknown.
  static Error unparsable(std::string text, size_t line = 0, size_t column = 0);

  // The same error with one more context layer, which may hold several lines.
  Error with_context(std::string_view lines) const;
  // The same, but only for I/O errors; any other error is returned as it is.
  Error with_io_context(std::string_view lines) const;
  // The same error, which also says what the user can do about it, in words.
  Error with_advice(std::string_view words) const;
  // The error without its context and advice.
  Error root() const;
  // The same error, which names the file that it is about unless it does so already.
  Error about(const Path& file) const;

  Kind kind() const { return body_->kind; }
  bool is_cancelled() const { return kind() == Kind::kCancelled; }
  bool is_not_found() const { return io_kind() == IoKind::kNotFound; }
  // The payload alone, without the fixed words that introduce it.
  const std::string& detail() const { return body_->detail; }
  // Fixed words, payload, then advice and each context layer on lines of their own. People are
  // shown what wording/failure.h makes of it.
  std::string text() const;
  // Innermost layer first; lines joined by line feeds.
  const std::string& context() const { return context_; }
  const std::string& advice() const { return advice_; }
  // The value of the innermost context line "key=value".
  std::optional<std::string_view> context_value(std::string_view key) const;

  // Empty when unknown. It is no part of text(): wording/failure.h tells it to people.
  const Path& file() const { return body_->file; }
  std::optional<IoKind> io_kind() const;
  std::optional<int> os_error() const;
  const EngineFailure* engine_failure() const { return body_->engine_failure.get(); }
  size_t line() const { return body_->line; }
  size_t column() const { return body_->column; }

 private:
  struct Body {
    Kind kind;
    std::string detail;
    IoKind io_kind = IoKind::kOther;
    int os_error = 0;
    size_t line = 0, column = 0;
    std::shared_ptr<const EngineFailure> engine_failure;
    Path file;
  };
  explicit Error(Body body) : body_(std::make_shared<const Body>(std::move(body))) {}

  std::shared_ptr<const Body> body_;
  std::string context_, advice_;
};

}  // namespace torvane
