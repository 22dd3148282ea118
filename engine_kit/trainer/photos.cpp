#include "trainer/photos.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <thread>

#include "base/threads.h"

namespace trainer {

Result<Photos> Photos::open(std::vector<View> views, uint32_t max_edge, Alpha alpha,
                            uint64_t memory, uint64_t seed) {
  Photos photos;
  photos.views_ = std::move(views);
  photos.max_edge_ = max_edge;
  photos.alpha_ = alpha;
  photos.random_.seed(seed);
  photos.kept_.resize(photos.views_.size());
  photos.order_.resize(photos.views_.size());
  std::iota(photos.order_.begin(), photos.order_.end(), 0);

  std::atomic<uint64_t> used = 0;
  TRY(torvane::parallel_for(photos.views_.size(), {}, [&](size_t i) -> Result<> {
    if (used >= memory) return {};
    photos.kept_[i] = TRY(photos.read(i));
    used += photos.kept_[i]->full.picture.bytes() + photos.kept_[i]->half.picture.bytes();
    return {};
  }));
  return photos;
}

Result<Photos::Loaded> Photos::read(size_t view) const {
  auto photo = std::make_shared<Photo>();
  const Camera camera = training_camera(views_[view], max_edge_);
  photo->index = view;
  photo->full = {camera, TRY(read_picture(views_[view], camera, alpha_))};
  photo->half = photo->full;
  if (camera.width > 1 && camera.height > 1) {
    photo->half = {camera.halved(), halved(photo->full.picture)};
  }
  return photo;
}

void Photos::look_ahead() {
  const size_t most = std::max(2u, std::thread::hardware_concurrency());
  while (coming_.size() < most) {
    if (at_ == 0) std::ranges::shuffle(order_, random_);
    const size_t view = order_[at_];
    at_ = (at_ + 1) % order_.size();
    coming_.push_back({view, {}});
    if (kept_[view]) continue;
    coming_.back().photo = std::async(std::launch::async, [this, view] { return read(view); });
  }
}

Result<Photos::Loaded> Photos::next() {
  look_ahead();
  Coming next = std::move(coming_.front());
  coming_.pop_front();
  if (kept_[next.view]) return kept_[next.view];
  return next.photo.get();
}

}  // namespace trainer
