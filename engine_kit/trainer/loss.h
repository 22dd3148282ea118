// How far a rendered picture is from the photo.
#pragma once

#include "trainer/image.h"
#include "trainer/picture.h"

namespace trainer {

// 0.8 times the mean difference plus 0.2 times the structural dissimilarity (1 - SSIM); where the
// photo is transparent, also the difference of the alphas. Fills in the gradient of it all by each
// value of the rendered picture.
float compare(const Image& rendered, const Picture& photo, Image& gradient);

struct Quality {
  double psnr, ssim;
};
Quality judge(const Image& rendered, const Picture& photo);

}  // namespace trainer
