// The pictures of one source among those of all sources of a run.
//
// The sources share the three working folders. Each is prepared in a folder of its own, just as if
// it were the only one, and its pictures then move to the shared folders, where the source's prefix
// stands before their names. A killed attempt leaves nothing that the next one doesn't replace.
#pragma once

#include <string>
#include <vector>

#include "media/working_images.h"

namespace torvane::media {

// Empties the source's own folder and gives the places in it where its pictures are to be made.
Result<WorkingImages> begin_source_images(const Path& folder);

// Moves the pictures, with their COLMAP images and masks, to the shared folders, whose prefix has
// to be this source's alone: what is there with it is replaced. Gives the new names in the order of
// the source. All must lie on one file system.
Result<std::vector<std::string>> share_source_images(const WorkingImages& source,
                                                     const WorkingImages& shared,
                                                     const CancelToken& cancel = {});

}  // namespace torvane::media
