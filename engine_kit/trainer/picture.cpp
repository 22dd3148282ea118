#include "trainer/picture.h"

#include <algorithm>
#include <cmath>

namespace trainer {
namespace {

// Half the size as long as the result is not smaller than asked for, so that every pixel of the
// photo counts.
void shrink(Pixels& pixels, int width, int height) {
  while (pixels.width >= 2 * width && pixels.height >= 2 * height) {
    const size_t stride = size_t(pixels.width) * 4;
    pixels.width /= 2, pixels.height /= 2;
    uint8_t* to = pixels.values.data();
    for (int y = 0; y < pixels.height; ++y) {
      const uint8_t* from = pixels.values.data() + size_t(y) * 2 * stride;
      for (int x = 0; x < pixels.width; ++x, from += 8) {
        for (int c = 0; c < 4; ++c, ++to) {
          *to = uint8_t((from[c] + from[c + 4] + from[stride + c] + from[stride + c + 4] + 2) / 4);
        }
      }
    }
  }
}

void multiply_by_alpha(Pixels& pixels) {
  for (size_t i = 0; i < pixels.values.size(); i += 4) {
    for (size_t c = 0; c < 3; ++c) {
      pixels.values[i + c] = uint8_t((pixels.values[i + c] * pixels.values[i + 3] + 127) / 255);
    }
  }
}

// Between the four pixels around a place, which counts from 0 to 1 over the whole picture.
std::array<float, 4> sample(const Pixels& pixels, double x, double y) {
  const auto split = [](double place, int size) {
    const double at = std::clamp(place * size - 0.5, 0.0, double(size - 1));
    const int before = std::min(int(at), std::max(size - 2, 0));
    return std::tuple(before, std::min(before + 1, size - 1), float(at - before));
  };
  const auto [x0, x1, right] = split(x, pixels.width);
  const auto [y0, y1, down] = split(y, pixels.height);
  const auto pixel = [&](int px, int py) {
    return &pixels.values[(size_t(py) * size_t(pixels.width) + size_t(px)) * 4];
  };
  std::array<float, 4> result;
  for (size_t c = 0; c < 4; ++c) {
    const float above = std::lerp(float(pixel(x0, y0)[c]), float(pixel(x1, y0)[c]), right);
    const float below = std::lerp(float(pixel(x0, y1)[c]), float(pixel(x1, y1)[c]), right);
    result[c] = std::lerp(above, below, down);
  }
  return result;
}

uint8_t byte(float value) { return uint8_t(value + 0.5f); }

}  // namespace

bool Lens::find(double x, double y, double& pixel_x, double& pixel_y) const {
  const auto stretch = [&](double r2) {
    return (1 + r2 * (radial[0] + r2 * (radial[1] + r2 * radial[2]))) /
           (1 + r2 * (radial[3] + r2 * (radial[4] + r2 * radial[5])));
  };
  const double r2 = x * x + y * y, k = stretch(r2);
  // Past the turning point the formula would show the picture a second time.
  if (1.001 * stretch(r2 * 1.002001) <= k) return false;
  const auto [p1, p2] = tangential;
  pixel_x = fx * (x * k + 2 * p1 * x * y + p2 * (r2 + 2 * x * x)) + cx;
  pixel_y = fy * (y * k + 2 * p2 * x * y + p1 * (r2 + 2 * y * y)) + cy;
  return pixel_x >= 0 && pixel_x <= width && pixel_y >= 0 && pixel_y <= height;
}

size_t Picture::bytes() const {
  size_t total = 0;
  for (const auto& plane : planes) total += plane.size();
  return total;
}

Picture straighten(Pixels photo, const Pixels* mask, const Lens& lens, const Camera& camera,
                   Alpha alpha) {
  const bool transparent = photo.has_alpha && alpha == Alpha::kTransparent;
  const bool masked = photo.has_alpha && alpha == Alpha::kMasked;
  if (transparent) multiply_by_alpha(photo);
  shrink(photo, camera.width, camera.height);
  Picture picture{camera.width, camera.height, {}};
  for (auto& plane : picture.planes) plane.resize(size_t(camera.width) * size_t(camera.height));
  size_t i = 0;
  for (int y = 0; y < camera.height; ++y) {
    for (int x = 0; x < camera.width; ++x, ++i) {
      double at_x, at_y;
      if (!lens.find((x + 0.5 - camera.cx) / camera.fx, (y + 0.5 - camera.cy) / camera.fy, at_x,
                     at_y)) {
        picture.planes[Picture::kAlpha][i] = 255;
        continue;
      }
      at_x /= lens.width, at_y /= lens.height;
      const auto pixel = sample(photo, at_x, at_y);
      const float in_mask = mask ? sample(*mask, at_x, at_y)[0] / 255 : 1;
      for (size_t c = 0; c < 3; ++c) picture.planes[c][i] = byte(pixel[c]);
      picture.planes[Picture::kAlpha][i] = transparent ? byte(pixel[3]) : 255;
      picture.planes[Picture::kWeight][i] = byte(in_mask * (masked ? pixel[3] : 255));
    }
  }
  for (const auto plane : {Picture::kAlpha, Picture::kWeight}) {
    auto& values = picture.planes[plane];
    if (std::ranges::all_of(values, [](uint8_t v) { return v == 255; })) values = {};
  }
  return picture;
}

Picture halved(const Picture& picture) {
  Picture half{picture.width / 2, picture.height / 2, {}};
  for (size_t p = 0; p < half.planes.size(); ++p) {
    if (picture.planes[p].empty()) continue;
    half.planes[p].resize(size_t(half.width) * size_t(half.height));
    uint8_t* to = half.planes[p].data();
    for (int y = 0; y < half.height; ++y) {
      const uint8_t* above = picture.row(Picture::Plane(p), 2 * y);
      const uint8_t* below = above + picture.width;
      for (int x = 0; x < half.width; ++x, above += 2, below += 2) {
        *to++ = uint8_t((above[0] + above[1] + below[0] + below[1] + 2) / 4);
      }
    }
  }
  return half;
}

Result<PackedPicture> PackedPicture::pack(Picture picture) {
  Pixels pixels{picture.width, picture.height, false, {}};
  const size_t count = picture.planes[0].size();
  pixels.values.resize(4 * count);
  for (size_t c = 0; c < 3; ++c) {
    for (size_t i = 0; i < count; ++i) pixels.values[4 * i + c] = picture.planes[c][i];
    picture.planes[c] = {};
  }
  PackedPicture packed;
  packed.colors_ = TRY(kit::pack(pixels));
  packed.others_ = std::move(picture);
  return packed;
}

Result<Picture> PackedPicture::unpack() const {
  const Pixels pixels = TRY(kit::unpack(colors_));
  Picture picture = others_;
  for (size_t c = 0; c < 3; ++c) {
    picture.planes[c].resize(pixels.values.size() / 4);
    for (size_t i = 0; i < picture.planes[c].size(); ++i)
      picture.planes[c][i] = pixels.values[4 * i + c];
  }
  return picture;
}

}  // namespace trainer
