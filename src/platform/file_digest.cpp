#include "platform/file_digest.h"

#include "base/sha256.h"
#include "platform/files.h"

namespace torvane::platform {

Result<FileDigest> digest_file(const Path& path, const CancelToken& cancel) {
  const FileStatus before = TRY(link_status(path));
  if (!before.is_regular()) return fail(Error::unsupported_path(path));
  std::string sha256 = TRY(sha256_file(path, cancel));
  if (!TRY(link_status(path)).is_unchanged_since(before))
    return fail(Error::io(IoKind::kInvalidData, "changed while it was read: " + shown(path)));
  return FileDigest{.size = before.size, .sha256 = std::move(sha256)};
}

}  // namespace torvane::platform
