// The second half of a training step on the card: compares what was drawn with a photo, and changes
// the model.
#pragma once

#include "trainer/card/drawing.h"
#include "trainer/loss.h"

namespace trainer::card {

class Learning {
 public:
  explicit Learning(KernelList& list) : list_(list) {}

  // For so many splats, pairs of splats and tiles, and pixels. Waits for the card where it has to
  // get more memory.
  Result<> make_room(size_t splats, size_t pairs, size_t width, size_t height);

  // Writes the loss, and the gradient of each value in the picture; the photo's exposure comes
  // nearer to the one that fits best.
  struct Photo {
    const Buffer& pixels;  // see photo.h
    bool has_alpha;
    uint32_t index, count;  // which of how many
  };
  void compare(const Drawing& drawing, const Camera& camera, const Photo& photo, uint32_t loss);

  struct Step {
    Splat rates;
    float first_correction, second_correction;  // of the moments
    float shaking;
    uint32_t seed;
  };
  // Changes what is visible in the drawing, as the gradient tells. Moments lie as splats do, see
  // moments.h.
  void learn(const Drawing& drawing, const Camera& camera, const SplatBlocks& model,
             const SplatBlocks& moments, const Step& step);

  Buffer exposures;            // four floats for each photo, the last unused
  Buffer losses;               // floats
  Buffer gradient;             // in planes, as Image has them but without gaps
  std::array<Buffer, 4> sums;  // see sums.glsl
  Buffer pulls;                // the strongest of each splat since they were cleared

 private:
  KernelList& list_;
  Buffer parts_;
};

}  // namespace trainer::card
