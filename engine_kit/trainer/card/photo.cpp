#include "trainer/card/photo.h"

#include <algorithm>

namespace trainer::card {

size_t packed_words(const Picture& photo) {
  const size_t pixels = photo.planes[Picture::kRed].size();
  return pixels + (photo.planes[Picture::kAlpha].empty() ? 0 : (pixels + 3) / 4);
}

void pack(const Picture& photo, std::span<uint32_t> to) {
  const auto& [red, green, blue, alpha, weight] = photo.planes;
  for (size_t i = 0; i < red.size(); ++i) {
    to[i] = red[i] | uint32_t(green[i]) << 8 | uint32_t(blue[i]) << 16 |
            uint32_t(weight.empty() ? 255 : weight[i]) << 24;
  }
  std::ranges::copy(alpha, reinterpret_cast<uint8_t*>(to.data() + red.size()));
}

}  // namespace trainer::card
