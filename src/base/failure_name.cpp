#include "base/failure_name.h"

namespace torvane {

std::unexpected<ServiceError> fail(std::string code, const Error& cause) {
  ServiceError error = ServiceError::of(std::move(code), cause.detail());
  error.cause = cause;
  error.cause = error.coded();
  return std::unexpected(std::move(error));
}

bool is_named(const Error& error, FailureName name) {
  return std::ranges::count(error.facts().names, name_of(name)) > 0;
}

Error with_cause(const Error& cause, const Error& error) {
  return cause.os_error() ? error.known_as(name_of(*cause.io_kind())) : error;
}

}  // namespace torvane
