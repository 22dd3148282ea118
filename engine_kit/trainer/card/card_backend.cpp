#include "trainer/card/card_backend.h"

#include "trainer/adam.h"
#include "trainer/card/photo.h"

namespace trainer::card {
namespace {

// Some cards come back from a sleep like this.
std::unexpected<torvane::Error> lost_memory() {
  return torvane::fail("No splat is left: the graphics card has lost its memory (device lost)");
}

}  // namespace

Result<std::unique_ptr<CardBackend>> CardBackend::open(std::unique_ptr<Device> device,
                                                       const Model& model, size_t photos) {
  auto list = TRY(KernelList::open(*device));
  std::unique_ptr<CardBackend> backend(
      new CardBackend(std::move(device), std::move(list), model.size(), photos));
  Device& opened = *backend->device_;
  backend->model_ = TRY(SplatBlocks::make(opened, model.size()));
  TRY(backend->model_.write(model));
  backend->moments_ = TRY(SplatBlocks::make(opened, model.size()));
  TRY(backend->moments_.clear());
  Learning& learning = backend->learning_;
  learning.exposures = TRY(Buffer::make(opened, photos * 16));
  TRY(learning.exposures.write(std::span<const float>(std::vector<float>(photos * 4, 1))));
  learning.losses = TRY(Buffer::make(opened, backend->pending_.size() * 4));
  TRY(backend->clear_pulls());
  backend->outcomes_ =
      TRY(Buffer::make(opened, backend->pending_.size() * sizeof(Outcome), Place::kReturn));
  return backend;
}

Result<> CardBackend::make_room(const Camera& camera) {
  const auto width = size_t(camera.width), height = size_t(camera.height);
  const size_t splats = model_.room();
  pairs_ = std::max(pairs_, 2 * splats);
  TRY(drawing_.make_room(splats, pairs_, width, height));
  return learning_.make_room(splats, pairs_, width, height);
}

Result<> CardBackend::run(Pending& p) {
  const uint32_t slot = uint32_t(&p - pending_.data());
  p.room = pairs_;
  drawing_.draw(model_, splats_, p.camera, p.degree);
  learning_.compare(drawing_, p.camera, {p.pixels, p.has_alpha, p.photo, uint32_t(photos_)}, slot);
  learning_.learn(drawing_, p.camera, model_, moments_, p.learning);
  const uint64_t outcome = slot * sizeof(Outcome);
  list_->copy(learning_.losses, slot * 4, outcomes_, outcome + offsetof(Outcome, loss), 4);
  list_->copy(drawing_.needed, 0, outcomes_, outcome + offsetof(Outcome, pairs), 4);
  TRY(list_->submit());
  p.submitted = list_->submitted();
  return {};
}

Result<> CardBackend::settle(size_t left) {
  while (under_way_.size() > left) {
    Pending& p = pending_[under_way_.front()];
    TRY(list_->wait_for(p.submitted));
    const Outcome& outcome =
        reinterpret_cast<const Outcome*>(outcomes_.mapped())[under_way_.front()];
    if (outcome.pairs > p.room) {
      pairs_ = std::max<size_t>(pairs_, outcome.pairs + outcome.pairs / 4);
      TRY(make_room(p.camera));
      TRY(run(p));
      continue;
    }
    loss_ = outcome.loss;
    if (!std::isfinite(loss_)) return torvane::fail("Non-finite training loss");
    under_way_.pop_front();
  }
  return {};
}

Result<float> CardBackend::step(const Step& step) {
  Pending& p = pending_[next_];
  p.camera = step.camera;
  p.degree = step.degree;
  const Correction correction(step.number);
  p.learning = {step.rates, correction.first, correction.second, step.shaking, step.seed};
  p.photo = uint32_t(step.index);
  p.has_alpha = !step.photo.planes[Picture::kAlpha].empty();
  const size_t words = packed_words(step.photo);
  if (p.pixels.bytes() < words * 4) {
    p.pixels = TRY(Buffer::make(*device_, words * 4, Place::kUpload));
  }
  pack(step.photo, {reinterpret_cast<uint32_t*>(p.pixels.mapped()), words});
  TRY(make_room(step.camera));
  TRY(run(p));
  under_way_.push_back(next_);
  next_ = (next_ + 1) % pending_.size();
  // The first loss is waited for, so that there is one to tell.
  TRY(settle(step.number == 1 ? 0 : pending_.size() - 1));
  return loss_;
}

Result<std::vector<float>> CardBackend::pulls() {
  TRY(settle(0));
  auto pulls = TRY(refining_.pulls(model_, splats_, learning_.pulls));
  if (std::ranges::all_of(pulls, [](float pull) { return pull < 0; })) return lost_memory();
  return pulls;
}

Result<> CardBackend::refine(const Refinement& refinement) {
  TRY(refining_.refine(model_, moments_, refinement));
  splats_ = refinement.count;
  return clear_pulls();
}

Result<> CardBackend::clear_pulls() {
  if (learning_.pulls.bytes() < splats_ * 4) {
    learning_.pulls = TRY(Buffer::make(*device_, model_.room() * 4));
  }
  return learning_.pulls.clear();
}

Result<Model> CardBackend::model() {
  TRY(settle(0));
  Model model(splats_);
  TRY(model_.read(model));
  if (std::ranges::none_of(model, is_sound)) return lost_memory();
  return model;
}

}  // namespace trainer::card
