#include "trainer/trainer.h"

#include <algorithm>
#include <cmath>

namespace trainer {
namespace {

// As it was made of a point. Training leaves none like that.
bool is_round(const Splat& splat) {
  return splat.scale[0] == splat.scale[1] && splat.scale[1] == splat.scale[2];
}

}  // namespace

Trainer::Trainer(const Options& options, const StoredModel& first, float scene_size,
                 std::unique_ptr<Backend> backend)
    : options_(options),
      scene_size_(scene_size),
      first_degree_(first.degree),
      splats_(first.splats.size()),
      random_(options.seed),
      backend_(std::move(backend)) {
  for (const Splat& splat : first.splats)
    trained_before_.push_back(first.trained && !is_round(splat));
}

int Trainer::degree() const {
  const uint64_t interval = std::clamp<uint64_t>(options_.total_steps / 8, 1, 1000);
  const int grown = int(std::min<uint64_t>(kMaxDegree, steps_ / interval));
  return std::min(options_.sh_degree, std::max(first_degree_, grown));
}

double Trainer::progress() const { return double(steps_) / double(options_.total_steps); }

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

Result<float> Trainer::step(const Camera& camera, const Picture& photo, size_t index) {
  const int degree = this->degree();
  ++steps_;
  const Splat rates = this->rates();
  const float loss =
      TRY(backend_->step({camera, photo, index, degree, steps_, rates,
                          options_.noise * rates.mean[0] / scene_size_, uint32_t(random_())}));
  if (!std::isfinite(loss)) return torvane::fail("Non-finite training loss");
  return loss;
}

// The halves go where splats have been removed, then to the end. What stands behind the end of the
// new model goes to places that are left.
Result<> Trainer::refine() {
  const std::vector<float> pulls = TRY(backend_->pulls());
  std::vector<uint32_t> free;
  for (uint32_t i = 0; i < pulls.size(); ++i) {
    if (pulls[i] < 0) free.push_back(i);
  }
  const size_t kept = pulls.size() - free.size();
  Refinement refinement;
  for (const uint32_t from : choose_divided(pulls, kept)) {
    const size_t i = refinement.divided.size();
    refinement.divided.push_back(
        {from, i < free.size() ? free[i] : uint32_t(pulls.size() + i - free.size())});
  }
  trained_before_.resize(pulls.size() + refinement.divided.size());
  for (const auto& [from, to] : refinement.divided) trained_before_[to] = trained_before_[from];
  const size_t count = splats_ = refinement.count = kept + refinement.divided.size();
  auto hole = free.begin() + long(std::min(free.size(), refinement.divided.size()));
  auto holes_end = free.end();
  for (uint32_t last = uint32_t(pulls.size()); hole != holes_end && *hole < count;) {
    if (holes_end[-1] == --last) {
      --holes_end;
    } else {
      refinement.moved.push_back({last, *hole++});
    }
  }
  for (const auto& [from, to] : refinement.moved) trained_before_[to] = trained_before_[from];
  trained_before_.resize(count);
  return backend_->refine(refinement);
}

// Those that are pulled at most.
std::vector<uint32_t> Trainer::choose_divided(const std::vector<float>& pulls, size_t kept) const {
  std::vector<uint32_t> pulled;
  if (steps_ < options_.growth_start || steps_ > options_.growth_stop) return pulled;
  // At first the photos pull at all of a finished model, which would take the room of what is new.
  const bool is_coarse = progress() < kCoarseShare;
  for (uint32_t i = 0; i < pulls.size(); ++i) {
    if (pulls[i] > options_.growth_threshold && !(is_coarse && trained_before_[i]))
      pulled.push_back(i);
  }
  const size_t room = options_.max_splats - std::min<size_t>(options_.max_splats, kept);
  const size_t count =
      std::min(room, size_t(std::ceil(double(options_.growth_share) * double(pulled.size()))));
  std::ranges::partial_sort(pulled, pulled.begin() + long(count), std::greater(),
                            [&](uint32_t i) { return pulls[i]; });
  pulled.resize(count);
  return pulled;
}

}  // namespace trainer
