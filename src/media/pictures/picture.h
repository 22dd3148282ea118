// Pixels in memory.
#pragma once

#include <cstdint>
#include <vector>

#include "media/pictures/picture_header.h"

namespace torvane::media {

// No picture may take more; what would is refused before memory is asked for.
constexpr uint64_t kPictureMemoryLimit = 512 << 20;
constexpr const char* kPictureTooLarge = "Image exceeds the 512 MiB decode limit";
// Each holds a picture in several forms.
constexpr size_t kDecodingThreads = 4;

struct Picture {
  PictureSize size;
  int channels = 0;                   // 1 grey, 2 grey and alpha, 3 RGB, 4 RGB and alpha
  int sample_bytes = 1;               // 2 for 16 bits, in the machine's byte order
  std::vector<uint8_t> samples = {};  // rows from top to bottom, without padding

  bool has_alpha() const { return channels == 2 || channels == 4; }
  size_t row_bytes() const { return size_t{size.width} * channels * sample_bytes; }
  bool operator==(const Picture&) const = default;
};

}  // namespace torvane::media
