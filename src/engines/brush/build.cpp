#include "engines/brush/build.h"

#include <algorithm>
#include <mutex>

#include "base/text.h"
#include "engines/engine_manifest.h"
#include "platform/file_digest.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

struct Digest {
  platform::FileStatus status;
  std::string sha256;
};
std::mutex last_digest_mutex;
std::optional<Digest> last_digest;

Result<std::string> digest_of(const Path& program) {
  const Path path = TRY(platform::real_path(program));
  const platform::FileStatus status = TRY(platform::file_status(path));
  std::lock_guard lock(last_digest_mutex);
  if (!last_digest || !status.is_untouched_since(last_digest->status)) {
    const auto digest = TRY(platform::digest_file(path, {}));
    last_digest = Digest{status, digest.sha256};
  }
  return last_digest->sha256;
}

}  // namespace

bool is_locked_trainer_executable(const EnginePaths& engines, uint32_t camera_model) {
  const auto capability = native_colmap_capability(engines.root);
  if (!capability || !std::ranges::binary_search(capability->native_colmap_model_ids, camera_model))
    return false;
  const auto digest = digest_of(engines.brush);
  return digest && equal_ignoring_case(*digest, capability->runtime_binary_sha256);
}

}  // namespace torvane::engines
