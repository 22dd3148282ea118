// Where a new training begins: at the points that COLMAP has found, and where those leave gaps.
#pragma once

#include "trainer/photos.h"

namespace trainer {

// COLMAP finds nothing on plain walls, and a training that begins without splats there never covers
// them well. So each small piece of a photo that shows none of the points gets one, at the depth
// that the other photos contradict least. They come after the given ones.
Result<std::vector<Point>> fill_gaps(std::vector<Point> points, const Photos& photos);

}  // namespace trainer
