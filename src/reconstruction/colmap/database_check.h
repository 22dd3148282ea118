// Do a sparse model, COLMAP's database and the pictures belong together?
#pragma once

#include "base/cancel_token.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::reconstruction {

enum class DatabaseUse {
  kCameras,     // only the cameras are compared
  kFeatures,    // the model was made from these keypoints
  kMoreImages,  // COLMAP can register further images with it: needs descriptors, and the frames
                // and rigs that COLMAP 4 gives images of single cameras
};

// Cameras and images are the same, and each keypoint lies where the model has seen it. The database
// may hold more. A difference is an artifact_unavailable_error() with the reason as context.
Result<> check_sparse_model_against_database(const ColmapDatabase& database,
                                             const ColmapSparseModel& model, DatabaseUse use,
                                             const CancelToken& cancel = {});

// Whether an outside database can serve a later reshoot. Whatever is wrong with it: no. An error
// says that it can't be told now, because another program has it open, for one.
Result<bool> database_fits_imported_model(const Path& database, const ColmapSparseModel& model,
                                          const CancelToken& cancel = {});

}  // namespace torvane::reconstruction
