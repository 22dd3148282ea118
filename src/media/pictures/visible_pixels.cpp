#include "media/pictures/visible_pixels.h"

#include <algorithm>

#include "base/text.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/resize.h"

namespace torvane::media {
namespace {

// A JPEG can be decoded at an eighth, a quarter or half of its size. The trainer takes the least of
// these that still reaches the longer edge.
PictureSize decoded_size(const Path& path, PictureSize size, uint32_t longer_edge) {
  const std::string extension = lower_ascii(path.extension().native());
  if (extension != ".jpg" && extension != ".jpeg") return size;
  for (uint32_t part : {8, 4, 2}) {
    const PictureSize decoded = {size.width / part + (size.width % part != 0),
                                 size.height / part + (size.height % part != 0)};
    if (std::max(decoded.width, decoded.height) >= longer_edge) return decoded;
  }
  return size;
}

// In single precision and rounded down, as the trainer reduces its images.
PictureSize reduced(PictureSize size, uint32_t longer_edge) {
  const float scale = static_cast<float>(longer_edge) /
                      static_cast<float>(std::max({longer_edge, size.width, size.height}));
  if (scale >= 1) return size;
  const auto side = [&](uint32_t length) {
    return std::max(1u, static_cast<uint32_t>(static_cast<float>(length) * scale));
  };
  return {.width = side(size.width), .height = side(size.height)};
}

Picture alpha_of(const Picture& picture) {
  Picture alpha = {.size = picture.size, .channels = 1, .sample_bytes = picture.sample_bytes};
  alpha.samples.reserve(picture.samples.size() / picture.channels);
  const size_t pixel_bytes = size_t(picture.channels) * picture.sample_bytes;
  for (size_t end = pixel_bytes; end <= picture.samples.size(); end += pixel_bytes)
    for (size_t i = end - picture.sample_bytes; i < end; ++i)
      alpha.samples.push_back(picture.samples[i]);
  return alpha;
}

// Samples from `least` on.
uint64_t count_samples(const Picture& plane, uint16_t least) {
  if (plane.sample_bytes == 1)
    return std::ranges::count_if(plane.samples, [=](uint8_t alpha) { return alpha >= least; });
  uint64_t count = 0;
  for (size_t i = 0; i < plane.samples.size(); i += 2) {
    uint16_t alpha;
    std::memcpy(&alpha, &plane.samples[i], 2);
    count += alpha >= least;
  }
  return count;
}

}  // namespace

Result<VisiblePixels> count_visible_pixels(const Path& path, std::optional<uint32_t> longer_edge,
                                           const CancelToken& cancel) {
  const PictureHeader header = read_picture_header(path);
  if (header.size.width == 0 || header.size.height == 0)
    return fail(header.failure.value_or(Error::io(IoKind::kInvalidData, "picture has no size")));
  const PictureSize size =
      longer_edge ? reduced(decoded_size(path, header.size, *longer_edge), *longer_edge)
                  : header.size;
  VisiblePixels pixels = {header.size, uint64_t{size.width} * size.height};
  if (!header.has_alpha) return pixels;

  const Picture picture = TRY(read_png(path));
  if (!picture.has_alpha()) return pixels;
  const Picture alpha = TRY(resized(alpha_of(picture), size, cancel));
  // Reduced pictures are trained with 8 bits, where the least alpha of 16 bits is gone.
  const bool loses_bits = longer_edge && picture.sample_bytes == 2;
  pixels.count = count_samples(alpha, loses_bits ? 128 : 1);
  return pixels;
}

}  // namespace torvane::media
