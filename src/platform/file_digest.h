// What a file holds, for those who must be sure that it is one certain file.
#pragma once

#include "base/cancel_token.h"

namespace torvane::platform {

struct FileDigest {
  uint64_t size = 0;
  std::string sha256;
  bool operator==(const FileDigest&) const = default;
};

// Of a regular file; a link is refused. A file that changes while it is read gives an error of kind
// InvalidData.
Result<FileDigest> digest_file(const Path& path, const CancelToken& cancel);

}  // namespace torvane::platform
