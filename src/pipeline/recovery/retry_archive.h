// Folders that an earlier run has left and that must not be used again: they are kept, but out of
// the way.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

// Moves what the state names for the archive from work/ to a new folder in work/cache-archive, one
// after another. The state is saved after each, so that an interrupted archive goes on.
Result<> archive_retry_caches(Run& run, PreparationLog& log);

// Tries again for half a second while another program holds something in the folder.
Result<> move_to_archive(const Path& from, const Path& to, const CancelToken& cancel,
                         const std::function<Result<>(const Path&, const Path&)>& move);

}  // namespace torvane::pipeline
