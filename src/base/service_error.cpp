#include "base/service_error.h"

namespace torvane {

ServiceError ServiceError::of(std::string code, std::string message) {
  ServiceError error;
  error.code = std::move(code);
  error.message = std::move(message);
  return error;
}

ServiceError::ServiceError(const Error& error)
    : code("TASK_ERROR"), message(error.text()), cause(error) {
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
      if (error.code().empty()) break;
      code = error.code();
      message = error.detail();
      break;
    default:
      break;
  }
}

Error ServiceError::coded() const {
  const Error error = Error::coded(code, message);
  return cause ? error.with_facts(cause->facts()) : error;
}

}  // namespace torvane
