#include "platform/file_digest.h"

#include <map>

#include "base/guarded.h"
#include "base/sha256.h"
#include "base/threads.h"

namespace torvane::platform {

Result<FileDigest> digest_file(const Path& path, const CancelToken& cancel) {
  const FileStatus before = TRY(link_status(path));
  if (!before.is_regular()) return fail(Error::unsupported_path(path));
  std::string sha256 = TRY(sha256_file(path, cancel));
  if (!TRY(link_status(path)).is_unchanged_since(before))
    return fail(Error::io(IoKind::kInvalidData, "changed while it was read: " + shown(path)));
  return FileDigest{.size = before.size, .sha256 = std::move(sha256)};
}

struct FileDigests::Files {
  struct File {
    std::timed_mutex mutex;  // held by whoever reads it: others wait for the answer
    FileStatus status;
    std::string sha256;
  };
  Guarded<std::map<std::pair<uint64_t, uint64_t>, std::shared_ptr<File>>> by_inode;

  std::shared_ptr<File> find(const FileStatus& status) const {
    const auto files = by_inode.hold();
    auto& file = (*files)[{status.device, status.inode}];
    if (!file) file = std::make_shared<File>();
    return file;
  }
};

FileDigests::FileDigests() : files_(std::make_shared<Files>()) {}

Result<std::string> FileDigests::of(const Path& path, const CancelToken& cancel,
                                    const std::function<void(size_t)>& was_read) const {
  const FileStatus status = TRY(file_status(path));
  const auto file = files_->find(status);
  const auto lock = TRY(lock_unless_cancelled(file->mutex, cancel));
  if (file->sha256.empty() || !status.is_unchanged_since(file->status)) {
    file->sha256 = TRY(sha256_file(path, cancel, was_read));
    file->status = status;
  }
  return file->sha256;
}

void FileDigests::remember(const FileStatus& status, const std::string& sha256) const {
  const auto file = files_->find(status);
  const std::lock_guard lock(file->mutex);
  file->status = status;
  file->sha256 = sha256;
}

}  // namespace torvane::platform
