#include "pipeline/recovery/touched_pictures.h"

#include <set>

#include "base/threads.h"
#include "platform/files.h"
#include "process/reading_progress.h"

namespace torvane::pipeline {

Result<> read_touched_pictures(const Run& run) {
  std::set<std::pair<uint64_t, uint64_t>> met;  // a picture has several names
  std::vector<Path> touched;
  uint64_t bytes = 0;
  for (const char* stage : {"prepared", "trainingDataset"}) {
    const auto manifest = run.state.artifact_manifests.entries.find(stage);
    if (manifest == run.state.artifact_manifests.entries.end()) continue;
    for (const ArtifactFile& file : manifest->second.files) {
      TRY(run.cancel().check());
      const Path path = run.paths.root / file.relative_path;
      const auto now = platform::link_status(path);
      if (!now || !now->is_regular() || now->size != file.file_size ||
          now->modified.time_since_epoch().count() == file.modified_nanos ||
          !met.emplace(now->device, now->inode).second)
        continue;
      touched.push_back(path);
      bytes += now->size;
    }
  }
  process::ReadingProgress was_read(run.context, "正在检查可复用结果", bytes);
  return parallel_for(touched.size(), run.cancel(), [&](size_t i) {
    // One that can't be read is a matter for those who need it.
    (void)run.digests.of(touched[i], run.cancel(), std::ref(was_read));
    return run.cancel().check();
  });
}

}  // namespace torvane::pipeline
