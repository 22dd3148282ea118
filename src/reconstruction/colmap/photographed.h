// How the place was photographed: what the viewer, videos and exported pages need to show a model
// the way it was seen, and upright.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "reconstruction/colmap/reference_view.h"

namespace torvane::reconstruction {

struct PhotoCamera {
  Point position = {}, forward = {};

  bool operator==(const PhotoCamera&) const = default;
  static const json::Type& json();
};

// In the model's coordinates; directions have length 1.
struct Photographed {
  Point up = {};                     // what the photographers took for it
  ReferenceView first;               // of the photo that shows most of what the others show
  std::vector<PhotoCamera> cameras;  // in the order of the capture, of large ones some

  bool operator==(const Photographed&) const = default;
  static const json::Type& json();
};

// Nothing where the project no longer has its training pictures and their cameras.
std::optional<Photographed> find_photographed(const Path& project);

// How a photo was held, as it is shown.
struct HeldPhoto {
  Point right = {}, down = {}, forward = {};
};

// People hold their cameras level, however they turn and tilt them: up is square to what was right
// in their photos. A few that were held otherwise don't matter.
Point find_up(std::span<const HeldPhoto> photos);

}  // namespace torvane::reconstruction
