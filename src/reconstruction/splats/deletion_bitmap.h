// The splats that the user has deleted: one bit for each splat of the model, the lowest bit of the
// first byte first, set when deleted. A project keeps the bitmap of its saved revision in the
// folder edits/, one file for each revision, so that the old state stays whole until the project's
// document names the new one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/paths.h"
#include "base/result.h"
#include "reconstruction/splats/editing.h"

namespace torvane::reconstruction {

inline uint64_t deletion_bitmap_size(uint64_t splat_count) {
  return splat_count / 8 + (splat_count % 8 != 0);
}

// The number of deleted splats. Refuses a bitmap that doesn't fit the model.
Result<uint64_t> validate_deletion_bitmap(std::string_view bitmap, uint64_t splat_count);

Path deletion_bitmap_path(const Path& project, uint64_t revision);

// The bitmap of the saved edits, once they are bound to their model; without a saved revision
// nothing is deleted.
Result<std::string> read_deletion_bitmap(const Path& project, const GaussianEditing& editing);

// Gives the path of the new file, which replaces one of the same revision.
Result<Path> write_deletion_bitmap(const Path& project, uint64_t revision, uint64_t splat_count,
                                   std::string_view bitmap);

// Removes the bitmaps of all other revisions, as far as that is possible.
void prune_deletion_bitmaps(const Path& project, uint64_t kept_revision);
Result<> remove_deletion_bitmaps(const Path& project);

}  // namespace torvane::reconstruction
