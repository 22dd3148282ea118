#include "trainer/photos.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <thread>

#include "base/text.h"
#include "base/threads.h"

namespace trainer {
namespace {

// Only JPEGs come at a reduced size. Everything else, and masks, lies in memory whole while it is
// read.
uint64_t bytes_to_read(const View& view, uint32_t max_edge) {
  const std::string kind = torvane::lower_ascii(view.photo.extension().native());
  const uint64_t whole = view.camera.pixels();
  const uint64_t photo = kind == ".jpg" || kind == ".jpeg"
                             ? std::min(whole, 4 * training_camera(view, max_edge).pixels())
                             : whole;
  return 4 * (photo + (view.mask.empty() ? 0 : whole));
}

size_t threads_for(const std::vector<View>& views, uint32_t max_edge, uint64_t memory) {
  uint64_t largest = 1;
  for (const View& view : views) largest = std::max(largest, bytes_to_read(view, max_edge));
  return std::clamp<uint64_t>(memory / largest, 1,
                              std::max(2u, std::thread::hardware_concurrency()));
}

}  // namespace

Result<Photos> Photos::open(std::vector<View> views, uint32_t max_edge, Alpha alpha,
                            uint64_t memory, uint64_t seed) {
  Photos photos;
  photos.views_ = std::move(views);
  photos.max_edge_ = max_edge;
  photos.alpha_ = alpha;
  photos.random_.seed(seed);
  photos.threads_ = threads_for(photos.views_, max_edge, memory);
  photos.kept_.resize(photos.views_.size());
  photos.packed_.resize(photos.views_.size());
  photos.order_.resize(photos.views_.size());
  std::iota(photos.order_.begin(), photos.order_.end(), 0);

  const bool packs = !photos.fit_unpacked(memory);
  std::atomic<uint64_t> used = 0;
  const auto keep = [&](size_t i) -> Result<> {
    if (used >= memory) return {};
    Loaded photo = TRY(photos.read(i));
    if (packs) {
      photos.packed_[i] = TRY(PackedPicture::pack(photo->full.picture));
      used += photos.packed_[i]->bytes();
    } else {
      used += photo->full.picture.bytes() + photo->half.picture.bytes();
      photos.kept_[i] = std::move(photo);
    }
    return {};
  };
  TRY(torvane::parallel_for(photos.views_.size(), {}, keep, photos.threads_));
  return photos;
}

bool Photos::fit_unpacked(uint64_t memory) const {
  uint64_t pixels = 0;
  for (const View& view : views_) pixels += training_camera(view, max_edge_).pixels();
  return pixels * 15 / 4 <= memory;  // three colours, and a quarter of that for half the size
}

Result<Photos::Loaded> Photos::read(size_t view) const {
  auto photo = std::make_shared<Photo>();
  const Camera camera = training_camera(views_[view], max_edge_);
  photo->index = view;
  photo->full = {camera, packed_[view] ? TRY(packed_[view]->unpack())
                                       : TRY(read_picture(views_[view], camera, alpha_))};
  photo->half = photo->full;
  if (camera.width > 1 && camera.height > 1) {
    photo->half = {camera.halved(), halved(photo->full.picture)};
  }
  return photo;
}

void Photos::look_ahead() {
  while (coming_.size() <= threads_) {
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
