#include "trainer/trainer.h"

#include <algorithm>
#include <cmath>

#include "trainer/random.h"

namespace trainer {
namespace {

constexpr float kMomentum = 0.9f, kSquareMomentum = 0.999f;
constexpr float kFaint = 0.005f;
// The way that a photo's exposure goes, each time, to the one that fits best.
constexpr float kExposureRate = 0.5f;

float logit(float opacity) { return std::log(opacity / (1 - opacity)); }

// Makes up for moments that are still too small because they began at 0.
struct Correction {
  float first, second;
  explicit Correction(uint64_t steps)
      : first(float(1 / (1 - std::pow(double(kMomentum), double(steps))))),
        second(float(1 / (1 - std::pow(double(kSquareMomentum), double(steps))))) {}
};

// One step of Adam.
FOR_EACH_CPU void adapt(float* __restrict values, float* __restrict first, float* __restrict second,
                        const float* __restrict gradient, const float* __restrict rates,
                        Correction correction, int count) {
  for (int i = 0; i < count; ++i) {
    const float g = gradient[i];
    first[i] = kMomentum * first[i] + (1 - kMomentum) * g;
    second[i] = kSquareMomentum * second[i] + (1 - kSquareMomentum) * g * g;
    values[i] -= rates[i] * (first[i] * correction.first) /
                 (std::sqrt(second[i] * correction.second) + 1e-15f);
  }
}

// The way from the centre of the splat to a point on one of its axes, in standard deviations.
std::array<float, 3> along_axis(const Splat& splat, size_t axis, float deviations) {
  const auto [w, x, y, z] = splat.rotation;
  const float square = w * w + x * x + y * y + z * z;
  const float directions[3][3] = {
      {w * w + x * x - y * y - z * z, 2 * (x * y + w * z), 2 * (x * z - w * y)},
      {2 * (x * y - w * z), w * w - x * x + y * y - z * z, 2 * (y * z + w * x)},
      {2 * (x * z + w * y), 2 * (y * z - w * x), w * w - x * x - y * y + z * z}};
  const float distance = deviations * std::exp(splat.scale[axis]) / square;
  const float* direction = directions[axis];
  return {distance * direction[0], distance * direction[1], distance * direction[2]};
}

// Moves a splat at random within its own shape. Faint ones move far, so that they find a place
// where they are needed; solid ones stay.
void shake(Splat& splat, float amount, uint32_t seed) {
  const float reach = amount * std::pow(1 - sigmoid(splat.opacity), 100.f);
  if (reach < 1e-6f) return;
  const std::array<float, 3> random = random_normals(seed);
  for (size_t axis = 0; axis < 3; ++axis) {
    const auto way = along_axis(splat, axis, reach * random[axis]);
    for (size_t i = 0; i < 3; ++i) splat.mean[i] += way[i];
  }
}

}  // namespace

Trainer::Trainer(const Options& options, StoredModel first, float scene_size, size_t photos)
    : options_(options),
      scene_size_(scene_size),
      first_degree_(first.degree),
      first_progress_(first.trained ? kCoarseShare : 0),
      random_(options.seed),
      model_(std::move(first.splats)),
      exposures_(photos, Gains{1, 1, 1}) {
  first_moments_.resize(model_.size());
  second_moments_.resize(model_.size());
  pull_.resize(model_.size());
}

int Trainer::degree() const {
  const uint64_t interval = std::clamp<uint64_t>(options_.total_steps / 8, 1, 1000);
  const int grown = int(std::min<uint64_t>(kMaxDegree, steps_ / interval));
  return std::min(options_.sh_degree, std::max(first_degree_, grown));
}

double Trainer::progress() const {
  return std::lerp(first_progress_, 1.0, double(steps_) / double(options_.total_steps));
}

// How far each value may move in this step.
Splat Trainer::rates() const {
  constexpr double kLeast = 1e-12;  // so that 0 holds the splats where they are
  const double mean_fall = std::pow(
      std::max(options_.rate_mean_end, kLeast) / std::max(options_.rate_mean, kLeast), progress());
  const double fall = std::pow(0.1, progress());
  Splat rates{};
  std::ranges::fill(rates.mean, float(options_.rate_mean * mean_fall * scene_size_));
  std::ranges::fill(rates.rotation, float(options_.rate_rotation * fall));
  std::ranges::fill(rates.scale, float(options_.rate_scale * fall));
  rates.opacity = float(options_.rate_opacity * fall);
  std::ranges::fill(rates.sh, float(options_.rate_color * fall / 20));
  std::fill_n(rates.sh, 3, float(options_.rate_color * fall));
  return rates;
}

void Trainer::learn_exposure(size_t photo, const Gains& best) {
  for (size_t c = 0; c < best.size(); ++c) {
    const float change = std::pow(best[c] / exposures_[photo][c], kExposureRate);
    exposures_[photo][c] *= change;
    // Were the mean free, the model could grow darker while all photos grow brighter.
    const float share = std::pow(change, 1 / float(exposures_.size()));
    for (Gains& gains : exposures_) gains[c] /= share;
  }
}

float Trainer::step(const Camera& camera, const Picture& photo, size_t index) {
  const int degree = this->degree();
  const Image& picture = renderer_.render(model_, camera, degree);
  Gains gains = exposures_[index];
  const float loss = compare(picture, photo, gains, gradient_);
  learn_exposure(index, gains);

  ++steps_;
  const Splat rates = this->rates();
  const Correction correction(steps_);
  const auto random_seed = uint32_t(random_());
  renderer_.backward(model_, gradient_, [&](uint32_t i, const Splat& gradient, float pull) {
    pull_[i] = std::max(pull_[i], pull);
    adapt(values(model_[i]), values(first_moments_[i]), values(second_moments_[i]),
          values(gradient), values(rates), correction, used_floats(degree));
    if (options_.noise > 0) {
      shake(model_[i], options_.noise * rates.mean[0] / scene_size_, random_seed + i);
    }
  });
  return loss;
}

void Trainer::refine() {
  remove_faint();
  if (steps_ >= options_.growth_start && steps_ <= options_.growth_stop) grow();
  std::ranges::fill(pull_, 0.f);
}

void Trainer::remove_faint() {
  size_t kept = 0;
  for (size_t i = 0; i < model_.size(); ++i) {
    if (model_[i].opacity < logit(kFaint) || !is_sound(model_[i])) continue;
    model_[kept] = model_[i];
    first_moments_[kept] = first_moments_[i];
    second_moments_[kept] = second_moments_[i];
    pull_[kept++] = pull_[i];
  }
  model_.resize(kept);
  first_moments_.resize(kept);
  second_moments_.resize(kept);
  pull_.resize(kept);
}

void Trainer::grow() {
  std::vector<uint32_t> pulled;
  for (size_t i = 0; i < model_.size(); ++i) {
    if (pull_[i] > options_.growth_threshold) pulled.push_back(uint32_t(i));
  }
  const size_t room = options_.max_splats - std::min<size_t>(options_.max_splats, model_.size());
  const size_t count =
      std::min(room, size_t(std::ceil(double(options_.growth_share) * double(pulled.size()))));
  std::ranges::partial_sort(pulled, pulled.begin() + long(count), std::greater(),
                            [&](uint32_t i) { return pull_[i]; });
  for (Model* list : {&model_, &first_moments_, &second_moments_})
    list->reserve(list->size() + count);
  for (size_t i = 0; i < count; ++i) divide(pulled[i]);
}

// Two halves along the longest axis, which together look like the whole.
void Trainer::divide(size_t index) {
  Splat& splat = model_[index];
  const size_t axis = size_t(std::ranges::max_element(splat.scale) - splat.scale);
  // These numbers change the picture least.
  const std::array<float, 3> half = along_axis(splat, axis, 0.6f);
  splat.scale[axis] += std::log(0.74f);
  splat.opacity = logit(std::clamp(0.74f * sigmoid(splat.opacity), 0.01f, 0.99f));
  Splat other = splat;
  for (size_t i = 0; i < 3; ++i) {
    splat.mean[i] += half[i];
    other.mean[i] -= half[i];
  }
  first_moments_[index] = {};
  model_.push_back(other);
  first_moments_.push_back({});
  second_moments_.push_back(second_moments_[index]);
  pull_.push_back(0);
}

}  // namespace trainer
