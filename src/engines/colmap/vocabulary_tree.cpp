#include "engines/colmap/vocabulary_tree.h"

#include "engines/engine_manifest.h"
#include "platform/file_digest.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

Result<Path> verify(const EnginePaths& engines, const CancelToken& cancel) {
  const VocabularyIdentity expected = TRY(read_vocabulary_identity(engines.root));
  const Path path = engines.colmap.parent_path().parent_path() / expected.path;
  // Asked first, so that no 70 MB are read for nothing.
  if (TRY(platform::link_status(path)).size != expected.bytes)
    return fail("词汇树文件大小与引擎锁不一致");
  const auto digest = platform::digest_file(path, cancel);
  if (!digest && digest.error().io_kind() == IoKind::kInvalidData)
    return fail("词汇树文件在读取期间发生变化");
  if (TRY(digest).sha256 != expected.sha256) return fail("词汇树 SHA256 与引擎锁不一致");
  return path;
}

}  // namespace

Result<Path> verify_vocabulary_tree(const EnginePaths& engines, const CancelToken& cancel) {
  TRY(cancel.check());
  auto path = verify(engines, cancel);
  if (path || path.error().is_cancelled()) return path;
  return fail("闭环检测所需的辅助文件缺失或损坏。请重新安装 Torvane，或关闭自动优化后重试。\n" +
              path.error().detail());
}

}  // namespace torvane::engines
