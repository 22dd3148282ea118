// How far a rendered picture is from the photo.
#pragma once

#include "trainer/image.h"
#include "trainer/picture.h"

namespace trainer {

// What the red, green and blue of a rendered picture are multiplied by to have a photo's exposure.
using Gains = std::array<float, 3>;

// 0.8 times the mean difference plus 0.2 times the structural dissimilarity (1 - SSIM); where the
// photo is transparent, also the difference of the alphas. Fills in the gradient of it all by each
// value of the rendered picture, and changes the gains to those at which it would be least. By
// another measure they would fit better and better while the model's colours, which learn from this
// one, went the other way.
float compare(const Image& rendered, const Picture& photo, Gains& gains, Image& gradient);

struct Quality {
  double psnr, ssim;
};
// With the gains that fit best: a model can't know a photo's exposure.
Quality judge(const Image& rendered, const Picture& photo);

}  // namespace trainer
