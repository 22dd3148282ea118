#include "trainer/processor.h"

#include <algorithm>
#include <cmath>

#include "trainer/adam.h"

namespace trainer {
namespace {

// The way that a photo's exposure goes, each time, to the one that fits best: half of it at first,
// less and less later. Colours depend on the direction, too, and would follow it anywhere.
float exposure_rate(uint32_t visits) { return std::min(0.5f, 16 / float(visits)); }

}  // namespace

Processor::Processor(Model model, size_t photos)
    : model_(std::move(model)),
      first_moments_(model_.size()),
      second_moments_(model_.size()),
      pulls_(model_.size()),
      exposures_(photos, Gains{1, 1, 1}),
      visits_(photos) {}

void Processor::learn_exposure(size_t photo, const Gains& best) {
  const float rate = exposure_rate(++visits_[photo]);
  for (size_t c = 0; c < best.size(); ++c) {
    const float change = std::pow(best[c] / exposures_[photo][c], rate);
    exposures_[photo][c] *= change;
    // Were the mean free, the model could grow darker while all photos grow brighter.
    const float share = std::pow(change, 1 / float(exposures_.size()));
    for (Gains& gains : exposures_) gains[c] /= share;
  }
}

Result<float> Processor::step(const Step& step) {
  const Image& picture = renderer_.render(model_, step.camera, step.degree);
  Gains gains = exposures_[step.index];
  const float loss = compare(picture, step.photo, gains, gradient_);
  learn_exposure(step.index, gains);

  const Correction correction(step.number);
  renderer_.backward(model_, gradient_, [&](uint32_t i, const Splat& gradient, float pull) {
    pulls_[i] = std::max(pulls_[i], pull);
    adapt(model_[i], first_moments_[i], second_moments_[i], gradient, step.rates, correction,
          used_floats(step.degree));
    if (step.shaking > 0) shake(model_[i], step.shaking, step.seed + i);
  });
  return loss;
}

Result<std::vector<float>> Processor::pulls() {
  for (size_t i = 0; i < model_.size(); ++i) {
    if (is_faint(model_[i]) || !is_sound(model_[i])) pulls_[i] = -1;
  }
  return pulls_;
}

Result<> Processor::refine(const Refinement& refinement) {
  const size_t most = std::max(model_.size(), refinement.count);
  for (Model* list : {&model_, &first_moments_, &second_moments_}) list->resize(most);
  for (const auto [from, to] : refinement.divided) {
    model_[to] = divide(model_[from]);
    first_moments_[from] = first_moments_[to] = {};
    second_moments_[to] = second_moments_[from];
  }
  for (Model* list : {&model_, &first_moments_, &second_moments_}) {
    for (const auto [from, to] : refinement.moved) (*list)[to] = (*list)[from];
    list->resize(refinement.count);
  }
  pulls_.assign(refinement.count, 0);
  return {};
}

}  // namespace trainer
