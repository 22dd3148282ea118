#include "base/service_error.h"

namespace torvane {
namespace {

// Words may stand around the code, but it is no part of a longer word or of a path.
bool names_code(std::string_view text, std::string_view code) {
  const auto belongs = [](char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
           std::string_view("_-./").contains(c);
  };
  for (size_t at = 0; (at = text.find(code, at)) != std::string_view::npos; ++at) {
    const size_t end = at + code.size();
    if ((at == 0 || !belongs(text[at - 1])) && (end == text.size() || !belongs(text[end])))
      return true;
  }
  return false;
}

// Advice is for people, and in their language.
Error without_advice(const Error& error) {
  return error.context().empty() ? error.root() : error.root().with_context(error.context());
}

}  // namespace

ServiceError ServiceError::of(std::string code, std::string message) {
  ServiceError error;
  error.code = std::move(code);
  error.message = std::move(message);
  return error;
}

ServiceError::ServiceError(const Error& error)
    : code("TASK_ERROR"), message(without_advice(error).text()), cause(error) {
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
        if (!names_code(error.detail(), known)) continue;
        code = known;
        message = error.detail();
      }
      break;
    default:
      break;
  }
}

}  // namespace torvane
