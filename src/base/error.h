// The one error of the library. Every fallible function returns a Result (result.h) that holds it.
//
// An error says what went wrong (kind and payload) and, below that, context lines that the layers
// on its way up have added, mostly key=value. That is its text, which callers, records and logs get
// and nobody reads back: whatever else is known of it stands in members of its own. Copies are
// cheap: an error is immutable and shared.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/enum_names.h"
#include "base/paths.h"

namespace torvane {

struct EngineFailure;
namespace json {
struct Type;
}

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

// What the system means by these words, which are also those of engines: "Permission denied".
std::optional<IoKind> io_kind_of_words(std::string_view words);

// What is known of a failure beside its text. It goes wherever the text goes, into records and to
// pages, as a member of its own: by it whoever shows the failure finds what it means.
struct FailureFacts {
  // Its code, and names of FailureName, IoKind and FailureClass.
  std::vector<std::string> names;
  std::string words;  // what it says itself, where fixed words stand before it
  std::string file;
  std::string advice;  // what the user can do about it

  bool operator==(const FailureFacts&) const = default;
  static const json::Type& json();  // in json/base_records.cpp
};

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
  static Error message(std::string text) { return of(Kind::kProcessFailed, std::move(text)); }
  // A message that begins with what callers look for: "INPUT_CHANGED: ...", or is that alone.
  static Error coded(std::string code, std::string words = {});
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

  // The same error of an engine, with another account of it.
  Error with_engine_failure(EngineFailure failure) const;
  // The same error with one more context layer, which may hold several lines.
  Error with_context(std::string_view lines) const;
  // The same, but only for I/O errors; any other error is returned as it is.
  Error with_io_context(std::string_view lines) const;
  // The same error, which also says what the user can do about it, in words.
  Error with_advice(std::string_view words) const;
  // The same error, by one more name (failure_name.h).
  Error known_as(std::string_view name) const;
  // The same error, which names the file that it is about unless it does so already.
  Error about(const Path& file) const;
  // The same error, of which this is known, too. It goes on naming its own file.
  Error with_facts(const FailureFacts& facts) const;

  Kind kind() const { return body_->kind; }
  bool is_cancelled() const { return kind() == Kind::kCancelled; }
  bool is_not_found() const { return io_kind() == IoKind::kNotFound; }
  // The payload alone, without the fixed words that introduce it.
  const std::string& detail() const { return body_->detail; }
  // Fixed words and payload, for callers and records. People are shown what wording/failure.h makes
  // of the members.
  std::string message_text() const;
  // The same with each context layer on lines of its own.
  std::string text() const;

  // All that the members below tell of it.
  FailureFacts facts() const;
  // Each is empty where there is none.
  const std::string& code() const { return body_->code; }
  const Path& file() const { return body_->file; }
  // Innermost layer first; lines joined by line feeds.
  const std::string& context() const { return body_->context; }
  // The value of the innermost context line "key=value".
  std::optional<std::string_view> context_value(std::string_view key) const;

  std::optional<IoKind> io_kind() const;
  std::optional<int> os_error() const;
  const EngineFailure* engine_failure() const { return body_->engine_failure.get(); }
  size_t line() const { return body_->line; }
  size_t column() const { return body_->column; }

 private:
  struct Body {
    Kind kind;
    std::string detail;
    std::string code, context;
    FailureFacts facts;  // as they were given
    Path file;
    IoKind io_kind = IoKind::kOther;
    int os_error = 0;
    size_t line = 0, column = 0;
    std::shared_ptr<const EngineFailure> engine_failure;
  };
  explicit Error(Body body) : body_(std::make_shared<const Body>(std::move(body))) {}
  template <class Change>
  Error changed(Change change) const;

  std::shared_ptr<const Body> body_;
};

}  // namespace torvane
