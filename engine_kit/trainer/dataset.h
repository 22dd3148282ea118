// The folder that the trainer is given: a COLMAP model in sparse/0, the photos in images, perhaps
// masks in masks, and perhaps a model to start from.
#pragma once

#include <string>

#include "trainer/picture.h"

namespace trainer {

struct View {
  std::string name;
  Path photo;
  Path mask;  // empty: none
  Lens lens;
  Camera camera;  // of the lens's size
};

struct Point {
  float position[3];
  float color[3];  // 0 to 1
};

struct Dataset {
  std::vector<View> views;  // ordered by name
  std::vector<Point> points;
  Path initial_model;  // empty: none
};

Result<Dataset> read_dataset(const Path& folder);

// The view as training sees it: without distortion, its longer side at most max_edge.
Camera training_camera(const View& view, uint32_t max_edge);
Result<Picture> read_picture(const View& view, const Camera& camera, Alpha alpha_of_photos);

}  // namespace trainer
