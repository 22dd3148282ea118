// Pictures of 8 bits a channel, as they are in the file.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/result.h"

namespace kit {

struct Pixels {
  int width = 0, height = 0;
  bool has_alpha = false;
  std::vector<uint8_t> values;  // four channels each: red, green, blue, alpha
};

// JPEG or PNG, told apart by their content. More bits a channel become 8. Whoever needs only so
// many pixels gets a large JPEG at a half, a quarter or an eighth of its size, not below them: it
// never lies in memory whole.
struct Needed {
  int width = 1 << 30, height = 1 << 30;
};
torvane::Result<Pixels> read_pixels(const torvane::Path& path, Needed needed = {});

torvane::Result<> write_png(const torvane::Path& path, const Pixels& pixels);

// As a JPEG so good that nobody sees a difference, in a tenth of the memory. Without alpha.
torvane::Result<std::vector<uint8_t>> pack(const Pixels& pixels);
torvane::Result<Pixels> unpack(std::span<const uint8_t> packed);

}  // namespace kit
