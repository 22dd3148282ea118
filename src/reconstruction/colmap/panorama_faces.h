// Panoramas for the trainer, which knows flat pictures only: each of a model becomes six of them,
// the faces of a cube around the place where it was taken.
#pragma once

#include "media/photos/panorama_records.h"
#include "process/run_context.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::reconstruction {

struct PanoramaFaceOptions {
  Path panoramas;  // folder with the model's panoramas, under the names that they have in it
  Path output;
  Quality quality = Quality::kBalanced;
};

// Cuts up the model's panoramas; pictures of other cameras are passed over. Each panorama needs one
// of the records, whose order is that of the faces. In the output folder are then "images" with the
// faces, their model in "sparse/0", and "manifest.json". Faces that are there from an earlier run
// are used again as long as their panorama is the same.
//
// Returns the model of the faces: their cameras, poses and the whole model's points, which no face
// is said to see.
Result<ColmapSparseModel> write_panorama_face_model(const ColmapSparseModel& model,
                                                    const std::vector<media::FrameOrigin>& records,
                                                    const PanoramaFaceOptions& options,
                                                    process::RunContext& run);

}  // namespace torvane::reconstruction
