#include "base/service_error.h"

namespace torvane {

ServiceError ServiceError::of(std::string code, std::string message) {
  ServiceError error;
  error.code = std::move(code);
  error.message = std::move(message);
  return error;
}

ServiceError::ServiceError(const Error& error) : code("TASK_ERROR"), message(error.text()) {
  switch (error.kind()) {
    case Error::Kind::kColmapDisabled:
      code = "UNSUPPORTED_INPUT";
      reason = "colmap_disabled";
      break;
    case Error::Kind::kUnsupportedInput:
      code = "UNSUPPORTED_INPUT";
      reason = "unsupported_input";
      break;
    case Error::Kind::kIo:
      code = "IO_ERROR";
      message = error.detail();
      break;
    case Error::Kind::kUnparsableOutput:
      code = "INVALID_DATA";
      message = error.detail();
      break;
    case Error::Kind::kProcessFailed:
      // Messages that are machine codes for whoever started the step.
      for (const char* known : {"INPUT_CHANGED", "CONFIRMATION_REQUIRED",
                                "GPU_SELECTION_UNAVAILABLE", "GPU_SELECTION_CHANGED"}) {
        if (!error.detail().starts_with(known)) continue;
        code = known;
        message = error.detail();
      }
      break;
    default:
      break;
  }
}

}  // namespace torvane
