// Trains on the processor, with all of its cores.
#pragma once

#include "trainer/backend.h"
#include "trainer/loss.h"
#include "trainer/renderer.h"

namespace trainer {

class Processor : public Backend {
 public:
  Processor(Model model, size_t photos);

  Result<float> step(const Step& step) override;
  Result<std::vector<float>> pulls() override;
  Result<> refine(const Refinement& refinement) override;
  Result<Model> model() override { return model_; }

 private:
  void learn_exposure(size_t photo, const Gains& best);

  Model model_, first_moments_, second_moments_;
  std::vector<float> pulls_;
  std::vector<Gains> exposures_;  // of the photos; their mean is 1
  std::vector<uint32_t> visits_;  // to each photo
  Renderer renderer_;
  Image gradient_;
};

}  // namespace trainer
