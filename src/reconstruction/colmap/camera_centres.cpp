#include "reconstruction/colmap/camera_centres.h"

#include "reconstruction/colmap/model_reader.h"

namespace torvane::reconstruction {

Point camera_centre(const ColmapImage& image) {
  const auto& [w, x, y, z] = image.rotation;
  const Matrix3 to_camera = to_matrix(normalized({x, y, z, w}));
  Point centre{};
  for (size_t axis = 0; axis < 3; ++axis)
    for (size_t row = 0; row < 3; ++row)
      centre[axis] -= to_camera[row][axis] * image.translation[row];
  return centre;
}

Result<CameraCentres> read_camera_centres(const Path& model) {
  CameraCentres centres;
  for (const ColmapImage& image : TRY(read_colmap_image_poses(model)))
    centres[image.name] = camera_centre(image);
  return centres;
}

}  // namespace torvane::reconstruction
