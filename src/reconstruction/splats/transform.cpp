#include "reconstruction/splats/transform.h"

#include <algorithm>
#include <cmath>

namespace torvane::reconstruction {

JSON_RECORD(GaussianTransform, required("position", &GaussianTransform::position).also("p"),
            required("rotation", &GaussianTransform::rotation),
            required("scale", &GaussianTransform::scale));

Result<> validate_gaussian_transform(const GaussianTransform& transform) {
  const auto finite = [](double value) { return std::isfinite(value); };
  if (!std::ranges::all_of(transform.position, finite) ||
      !std::ranges::all_of(transform.rotation, finite) || !finite(transform.scale))
    return fail("Transform 包含无效数值");
  if (transform.scale < 0.001 || transform.scale > 10000)
    return fail("Uniform Scale 必须位于 0.001–10000 之间");
  return {};
}

}  // namespace torvane::reconstruction
