#include "media/pictures/transparency.h"

#include "media/pictures/png_codec.h"

namespace torvane::media {
namespace {

// Calls with the picture's samples as numbers of their width.
template <class Call>
auto with_samples(const Picture& picture, Call call) {
  if (picture.sample_bytes == 2)
    return call(reinterpret_cast<const uint16_t*>(picture.samples.data()));
  return call(picture.samples.data());
}

template <class Sample>
constexpr uint32_t kOpaque = std::numeric_limits<Sample>::max();

size_t pixel_count(PictureSize size) { return size_t{size.width} * size.height; }

}  // namespace

bool has_transparency(const Picture& picture) {
  if (!picture.has_alpha()) return false;
  return with_samples(picture, [&]<class Sample>(const Sample* samples) {
    const size_t count = pixel_count(picture.size) * picture.channels;
    for (size_t i = picture.channels - 1; i < count; i += picture.channels)
      if (samples[i] != kOpaque<Sample>) return true;
    return false;
  });
}

Picture as_rgba(Picture picture) {
  if (picture.channels == 4 && picture.sample_bytes == 1) return picture;
  Picture result{.size = picture.size, .channels = 4};
  result.samples.resize(pixel_count(picture.size) * 4);
  const size_t channels = picture.channels;
  const bool is_grey = channels < 3, has_alpha = picture.has_alpha();
  with_samples(picture, [&]<class Sample>(const Sample* from) {
    constexpr uint32_t kStep = kOpaque<Sample> / 255;  // from one of 8 bits to the next
    uint8_t* to = result.samples.data();
    for (; to != result.samples.data() + result.samples.size(); from += channels, to += 4) {
      for (size_t c = 0; c < 3; ++c) to[c] = (from[is_grey ? 0 : c] + kStep / 2) / kStep;
      to[3] = has_alpha ? (from[channels - 1] + kStep / 2) / kStep : 255;
    }
  });
  return result;
}

Result<Picture> flattened_over_black(const Picture& picture, const CancelToken& cancel) {
  Picture flat{.size = picture.size, .channels = 3, .sample_bytes = picture.sample_bytes};
  flat.samples.resize(flat.row_bytes() * flat.size.height);
  const size_t channels = picture.channels;
  const bool is_grey = channels < 3, has_alpha = picture.has_alpha();
  TRY(with_samples(picture, [&]<class Sample>(const Sample* from) -> Result<> {
    auto* to = reinterpret_cast<Sample*>(flat.samples.data());
    for (uint32_t y = 0; y < picture.size.height; ++y) {
      TRY(cancel.check());
      for (uint32_t x = 0; x < picture.size.width; ++x, from += channels, to += 3) {
        const uint32_t alpha = has_alpha ? from[channels - 1] : kOpaque<Sample>;
        for (size_t c = 0; c < 3; ++c)
          to[c] = (from[is_grey ? 0 : c] * alpha + kOpaque<Sample> / 2) / kOpaque<Sample>;
      }
    }
    return {};
  }));
  return flat;
}

Picture alpha_mask(const Picture& picture) {
  Picture mask = opaque_mask(picture.size);
  if (!picture.has_alpha()) return mask;
  with_samples(picture, [&]<class Sample>(const Sample* samples) {
    samples += picture.channels - 1;
    for (uint8_t& value : mask.samples) {
      value = *samples > kOpaque<Sample> / 2 ? 255 : 0;
      samples += picture.channels;
    }
  });
  return mask;
}

Picture opaque_mask(PictureSize size) {
  return {.size = size, .channels = 1, .samples = std::vector<uint8_t>(pixel_count(size), 255)};
}

Result<Picture> validate_colmap_mask(const Path& path, PictureSize size) {
  const auto refuse = [&](std::string_view reason) {
    return damaged(fmt::format("{}：{}", reason, shown(path)));
  };
  Picture mask = TRY(read_png(path));
  if (mask.channels != 1 || mask.sample_bytes != 1) return refuse("COLMAP Mask 必须是 8 位灰度图");
  if (mask.size != size) return refuse("COLMAP Mask 尺寸与原始准备帧不一致");
  if (!std::ranges::all_of(mask.samples, [](uint8_t value) { return value == 0 || value == 255; }))
    return refuse("COLMAP Mask 包含 0 和 255 以外的像素");
  return mask;
}

}  // namespace torvane::media
