#include "trainer/photos.h"

#include <algorithm>
#include <atomic>
#include <numeric>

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

Result<Photos::Loaded> Photos::next() {
  const auto begin_reading = [&](size_t view) {
    return std::async(std::launch::async, [this, view] { return read(view); });
  };
  if (at_ == 0) std::ranges::shuffle(order_, random_);
  const size_t view = order_[at_];
  at_ = (at_ + 1) % order_.size();
  if (kept_[view]) return kept_[view];

  Result<Loaded> photo = coming_.valid() ? coming_.get() : read(view);
  // After the last of a round the next one isn't known yet.
  if (at_ != 0 && !kept_[order_[at_]]) coming_ = begin_reading(order_[at_]);
  return photo;
}

}  // namespace trainer
