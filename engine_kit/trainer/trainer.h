// Changes a model, photo by photo, until its pictures look like them.
#pragma once

#include <random>

#include "trainer/loss.h"
#include "trainer/options.h"
#include "trainer/picture.h"
#include "trainer/renderer.h"

namespace trainer {

// The first part of the training, which finds the coarse shape.
constexpr double kCoarseShare = 0.3;
// With its gradients, moments and pixels.
constexpr uint64_t kBytesPerSplat = 1024;

class Trainer {
 public:
  // `scene_size` is the length that the learning rate of positions is a part of.
  Trainer(const Options& options, StoredModel first, float scene_size, size_t photos);

  // The loss before the step. `index` tells which of the photos it is.
  float step(const Camera& camera, const Picture& photo, size_t index);
  // Removes splats that nobody sees and divides those where detail is missing.
  void refine();

  const Model& model() const { return model_; }
  int degree() const;
  uint64_t steps() const { return steps_; }
  // From 0 to 1. A model that was trained before has its coarse shape already.
  double progress() const;

 private:
  Splat rates() const;
  void remove_faint();
  void grow();
  void divide(size_t index);
  void learn_exposure(size_t photo, const Gains& best);

  const Options& options_;
  const float scene_size_;
  const int first_degree_;
  const double first_progress_;
  uint64_t steps_ = 0;
  std::mt19937_64 random_;
  Model model_;
  Model first_moments_, second_moments_;
  std::vector<Gains> exposures_;  // of the photos; their mean is 1
  std::vector<float> pull_;       // the strongest since the last refinement
  Renderer renderer_;
  Image gradient_;
};

}  // namespace trainer
