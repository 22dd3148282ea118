// Which pictures have one camera in common. COLMAP finds its focal length and distortion together,
// and drops pictures of another size.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::reconstruction {

using CameraGroups = std::vector<std::vector<std::string>>;  // names of pictures

// Photos of one source. Policy 1 wants all of one stored size; with policy 2 some may be upright
// and some level, which are groups of their own. Without a policy every photo is its own group.
Result<CameraGroups> group_photos_by_camera(const Path& folder,
                                            const std::vector<std::string>& names,
                                            std::optional<uint32_t> policy,
                                            const CancelToken& cancel = {});

// The camera of a finished project when pictures that were added to it can share it: it has only
// this one, an ordinary one of exactly their size, and none of them is turned.
Result<std::optional<uint32_t>> find_reusable_camera(const Path& base_model,
                                                     const Path& base_database, const Path& folder,
                                                     const std::vector<std::string>& names,
                                                     const CancelToken& cancel = {});

}  // namespace torvane::reconstruction
