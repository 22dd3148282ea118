// A new model file with the user's edits in it.
#pragma once

#include "reconstruction/splats/export_view.h"

namespace torvane::reconstruction {

struct ModelFile {
  Path path;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
};

// Writes beside the target and replaces it only when the new file is complete and checked: after a
// failure, a cancel or a crash the old one is untouched. The source may be the target. The progress
// counts each splat twice, for finding out which ones stay and for writing them.
Result<ModelFile> write_edited_model(const Path& source, const Path& target,
                                     const ModelEdits& edits, const CancelToken& cancel = {},
                                     const SplatProgress& progress = {});

}  // namespace torvane::reconstruction
