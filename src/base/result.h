// Failures are values: a fallible function returns Result<T>, and callers pass failures on with
// TRY.
#pragma once

#include <expected>

#include "base/error.h"

namespace torvane {

template <class T = void>
using Result = std::expected<T, Error>;

// return fail("素材文件已发生变化，请重新分析后再生成");
inline std::unexpected<Error> fail(Error error) { return std::unexpected(std::move(error)); }
inline std::unexpected<Error> fail(std::string message) {
  return std::unexpected(Error::message(std::move(message)));
}
// For readers of files: only such a failure lets a run throw finished work away and do it again.
inline std::unexpected<Error> damaged(std::string message) {
  return std::unexpected(Error::damaged(std::move(message)));
}

}  // namespace torvane

// The value of a Result, or a return from the calling function with its error.
//   auto info = TRY(probe_video(path));
// Not in the braces of an aggregate behind other values, T{name, TRY(...)}: GCC doesn't destroy
// those on the way out. Name the value first.
#define TRY(expression)                                      \
  __extension__({                                            \
    auto try_result = (expression);                          \
    if (!try_result) [[unlikely]]                            \
      return std::unexpected(std::move(try_result).error()); \
    *std::move(try_result);                                  \
  })

// The same, adding a context layer to the error.
#define TRY_CONTEXT(expression, lines)                                \
  __extension__({                                                     \
    auto try_result = (expression);                                   \
    if (!try_result) [[unlikely]]                                     \
      return std::unexpected(try_result.error().with_context(lines)); \
    *std::move(try_result);                                           \
  })
