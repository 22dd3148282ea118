// The photos for training, each time in a new order. They are kept as they are used; where the
// memory limit doesn't allow that, packed, and what is still too much is read again from its file.
// All of that is done on all cores while the photos before them are in use: a graphics card needs a
// new one every few milliseconds.
#pragma once

#include <deque>
#include <future>
#include <random>

#include "trainer/dataset.h"

namespace trainer {

struct Photo {
  size_t index = 0;  // among the views
  struct Size {
    Camera camera;
    Picture picture;
  };
  Size full, half;
};

class Photos {
 public:
  // Reads what is to be kept.
  static Result<Photos> open(std::vector<View> views, uint32_t max_edge, Alpha alpha,
                             uint64_t memory, uint64_t seed);

  Result<std::shared_ptr<const Photo>> next();

  size_t count() const { return views_.size(); }
  Result<std::shared_ptr<const Photo>> find(size_t view) const {
    return kept_[view] ? kept_[view] : read(view);
  }
  // So many may be asked for at once: there must be room to read them.
  size_t threads() const { return threads_; }

 private:
  using Loaded = std::shared_ptr<const Photo>;
  struct Coming {
    size_t view;
    std::future<Result<Loaded>> photo;  // none where it is kept
  };
  Photos() = default;
  bool fit_unpacked(uint64_t memory) const;
  Result<Loaded> read(size_t view) const;
  void look_ahead();

  std::vector<View> views_;
  uint32_t max_edge_ = 0;
  Alpha alpha_ = Alpha::kTransparent;
  std::mt19937_64 random_;
  size_t threads_ = 1;
  std::vector<Loaded> kept_;
  std::vector<std::optional<PackedPicture>> packed_;
  std::vector<size_t> order_;
  size_t at_ = 0;  // in the order
  std::deque<Coming> coming_;
};

}  // namespace trainer
