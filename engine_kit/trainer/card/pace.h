// How much a card is given at a time: enough to keep it busy, but so little that the desktop, which
// waits for each submission to end, doesn't stutter.
#pragma once

#include <algorithm>
#include <cstdint>

namespace trainer::card {

class Pace {
 public:
  static constexpr uint32_t kMostGroups = 65535;  // that every card takes at once

  explicit Pace(uint32_t groups) : groups_(groups) {}

  // So many groups of a kernel that may take long.
  uint32_t groups() const { return groups_; }
  // Then the other kernels take long too, and each is handed over for itself.
  bool is_slow() const { return groups_ < 512; }

  // What a submission with so many of them took.
  void learn(uint32_t groups, double seconds) {
    constexpr double kShort = 0.008, kGood = 0.02, kLong = 0.04;
    constexpr int kEnough = 32;
    if (seconds > kLong) {
      groups_ = std::clamp(uint32_t(groups * kGood / seconds), 1u, groups_);
      short_ones_ = 0;
    } else if (seconds > kShort) {
      short_ones_ = 0;
    } else if (groups >= groups_ && ++short_ones_ == kEnough) {
      // Some parts of a picture take longer than others.
      groups_ = std::min(2 * groups_, kMostGroups);
      short_ones_ = 0;
    }
  }

 private:
  uint32_t groups_;
  int short_ones_ = 0;  // in succession
};

}  // namespace trainer::card
