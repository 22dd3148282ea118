// What computes the steps of a training, and holds the model meanwhile: the processor
// (processor.h) or a graphics card (card/card_backend.h).
#pragma once

#include <vector>

#include "trainer/picture.h"
#include "trainer/splat.h"

namespace trainer {

struct Step {
  const Camera& camera;
  const Picture& photo;
  size_t index;     // which of the photos it is
  int degree;       // of the colours
  uint64_t number;  // from 1
  Splat rates;      // how far each value may move
  float shaking;    // see shake()
  uint32_t seed;
};

// What becomes of the splats, as their places.
struct Refinement {
  struct Way {
    uint32_t from, to;
  };
  std::vector<Way> divided;  // one half stays, the other goes
  std::vector<Way> moved;    // after that
  size_t count = 0;          // in the end
};

class Backend {
 public:
  virtual ~Backend() = default;

  // The loss before the step, or before one of the last few: nobody waits for a card.
  virtual Result<float> step(const Step& step) = 0;

  // How strongly the photos have pulled at each splat since the last refinement; below 0 where it
  // can't be seen any more.
  virtual Result<std::vector<float>> pulls() = 0;
  virtual Result<> refine(const Refinement& refinement) = 0;

  virtual Result<Model> model() = 0;
};

}  // namespace trainer
