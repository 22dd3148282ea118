#pragma once

#include "base/paths.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::reconstruction {

// "cameras.bin", "images.bin" and "points3D.bin" in COLMAP's binary form. The folder is made when
// it is missing. What else it has of an earlier model is removed, for it would say something else;
// other files are left alone. Nothing is synced: whoever needs the model to appear whole writes
// into a folder of its own and moves that.
Result<> write_colmap_model_binary(const ColmapSparseModel& model, const Path& folder);

}  // namespace torvane::reconstruction
