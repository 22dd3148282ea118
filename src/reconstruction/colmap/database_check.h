// Do a sparse model, COLMAP's database and the pictures belong together?
#pragma once

#include <set>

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

// The same as the first for every model in the folder and in the folders directly in it; there must
// be one. The models may name only these images.
Result<> validate_sparse_models_against_database(
    const Path& database, const Path& sparse_root,
    const std::set<std::string, std::less<>>& image_names, const CancelToken& cancel = {});

// The digest that was taken of the database when it was recovered is still that of the file.
Result<> check_database_unchanged_after_recovery(const std::optional<std::string>& recorded,
                                                 std::string_view current);

}  // namespace torvane::reconstruction
