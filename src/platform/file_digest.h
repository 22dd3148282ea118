// What a file holds, for those who must be sure that it is one certain file.
#pragma once

#include <functional>
#include <memory>

#include "base/cancel_token.h"
#include "platform/files.h"

namespace torvane::platform {

struct FileDigest {
  uint64_t size = 0;
  std::string sha256;
  bool operator==(const FileDigest&) const = default;
};

// Of a regular file; a link is refused. A file that changes while it is read gives an error of kind
// InvalidData.
Result<FileDigest> digest_file(const Path& path, const CancelToken& cancel);

// The digests of many files, which may have several names each: a file is read once, and again only
// when somebody has written to it. Copies of this share what they know, also between threads.
class FileDigests {
 public:
  FileDigests();

  // What is known is told to cancelled runs, too.
  Result<std::string> of(const Path& file, const CancelToken& cancel,
                         const std::function<void(size_t)>& was_read = {}) const;
  // Somebody has recorded it of the file as it is now.
  void remember(const FileStatus& file, const std::string& sha256) const;

 private:
  struct Files;
  std::shared_ptr<Files> files_;
};

}  // namespace torvane::platform
