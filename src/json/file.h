// Documents on disk.
#pragma once

#include "json/json.h"
#include "platform/files.h"

namespace torvane::json {

// Whatever is wrong with the document, the error names its file: nobody takes it for an engine's
// output then.
template <class T>
Result<T> read_file(const Path& path, uint64_t limit = std::numeric_limits<uint64_t>::max()) {
  auto document = read<T>(TRY(platform::read_file(path, limit)));
  if (!document) return fail(document.error().about(path));
  return document;
}

}  // namespace torvane::json
