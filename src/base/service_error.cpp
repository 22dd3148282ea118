#include "base/service_error.h"

namespace torvane {

ServiceError ServiceError::of(std::string code, std::string message) {
  return {.code = std::move(code), .message = std::move(message)};
}

ServiceError ServiceError::from(const Error& error) {
  switch (error.kind()) {
    case Error::Kind::kUnsupportedInput:
      return of("UNSUPPORTED_INPUT", error.text());
    case Error::Kind::kIo:
      return of("IO_ERROR", error.detail());
    case Error::Kind::kUnparsableOutput:
      return of("INVALID_DATA", error.detail());
    case Error::Kind::kProcessFailed:
      // Messages that are machine codes for whoever started the step.
      for (const char* code : {"INPUT_CHANGED", "CONFIRMATION_REQUIRED",
                               "GPU_SELECTION_UNAVAILABLE", "GPU_SELECTION_CHANGED"})
        if (error.detail().starts_with(code)) return of(code, error.detail());
      [[fallthrough]];
    default:
      return of("TASK_ERROR", error.text());
  }
}

}  // namespace torvane
