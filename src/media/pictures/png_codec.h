// PNG files to pixels and back.
#pragma once

#include "media/pictures/picture.h"

namespace torvane::media {

// Palettes, few bits and single transparent colours are expanded; 16 bits stay 16.
Result<Picture> decode_png(std::string_view bytes);
Result<Picture> read_png(const Path& path);

struct PngChunk {
  std::string type;  // four letters
  std::string data;
};

// The chunks come between the header and the pixels. Compressed for speed: these are working files.
Result<std::string> encode_png(const Picture& picture, const std::vector<PngChunk>& chunks = {});

}  // namespace torvane::media
