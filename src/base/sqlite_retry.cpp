#include "base/sqlite_retry.h"

#include <algorithm>

namespace torvane {

Result<bool> wait_for_sqlite_retry(std::chrono::steady_clock::time_point first_busy,
                                   const CancelToken& cancel) {
  using namespace std::chrono_literals;
  TRY(cancel.check());
  const auto left = first_busy + 2s - std::chrono::steady_clock::now();
  if (left <= 0s) return false;
  cancel.wait_for(std::min<std::chrono::nanoseconds>(left, 25ms));
  TRY(cancel.check());
  return true;
}

bool means_unusable_file(const Error& error) {
  switch (error.kind()) {
    case Error::Kind::kDamaged:
    case Error::Kind::kUnsupportedPath:
    case Error::Kind::kUnparsableOutput:
      return true;
    default:
      return error.io_kind() == IoKind::kNotFound || error.io_kind() == IoKind::kInvalidData ||
             error.io_kind() == IoKind::kUnexpectedEof;
  }
}

}  // namespace torvane
