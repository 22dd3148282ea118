// Documents on disk.
#pragma once

#include "json/json.h"
#include "platform/files.h"

namespace torvane::json {

// Whatever is wrong with the document, the error names its file, and the line for those who write
// in it: nobody takes it for an engine's output then.
template <class T>
Result<T> read_file(const Path& path, uint64_t limit = std::numeric_limits<uint64_t>::max()) {
  auto document = read<T>(TRY(platform::read_file(path, limit)));
  if (document) return document;
  const Error error = document.error().about(path);
  if (error.line() == 0) return fail(error);
  return fail(error.with_advice(fmt::format("第 {} 行附近有误。", error.line())));
}

}  // namespace torvane::json
