// Pictures of 8 bits a channel, as they are in the file.
#pragma once

#include <cstdint>
#include <vector>

#include "base/result.h"

namespace kit {

struct Pixels {
  int width = 0, height = 0;
  bool has_alpha = false;
  std::vector<uint8_t> values;  // four channels each: red, green, blue, alpha
};

// JPEG or PNG, told apart by their content. More bits a channel become 8.
torvane::Result<Pixels> read_pixels(const torvane::Path& path);
torvane::Result<> write_png(const torvane::Path& path, const Pixels& pixels);

}  // namespace kit
