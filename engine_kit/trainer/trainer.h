// Changes a model, photo by photo, until its pictures look like them. This is the plan: how far
// values move, when colours get finer, which splats go and which are divided. A backend carries it
// out.
#pragma once

#include <memory>
#include <random>

#include "trainer/backend.h"
#include "trainer/options.h"

namespace trainer {

// The first part of the training, which finds the coarse shape.
constexpr double kCoarseShare = 0.3;

class Trainer {
 public:
  // The backend has the splats of `first`. `scene_size` is the length that the learning rate of
  // positions is a part of.
  Trainer(const Options& options, const StoredModel& first, float scene_size,
          std::unique_ptr<Backend> backend);

  // The loss before this step or one of the last few. `index` tells which of the photos it is.
  Result<float> step(const Camera& camera, const Picture& photo, size_t index);
  // Removes splats that nobody sees and divides those where detail is missing.
  Result<> refine();

  Result<Model> model() const { return backend_->model(); }
  size_t splats() const { return splats_; }
  int degree() const;
  uint64_t steps() const { return steps_; }
  // From 0 to 1, also for a model that was trained before: what is new in it has no shape yet, and
  // what is old comes back in less time than it takes to spare it.
  double progress() const;

 private:
  Splat rates() const;
  std::vector<uint32_t> choose_divided(const std::vector<float>& pulls, size_t kept) const;

  const Options& options_;
  const float scene_size_;
  const int first_degree_;
  std::vector<bool> trained_before_;  // of each splat
  uint64_t steps_ = 0;
  size_t splats_;
  std::mt19937_64 random_;
  std::unique_ptr<Backend> backend_;
};

}  // namespace trainer
