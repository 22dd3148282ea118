#include "media/pictures/cube_faces.h"

#include <cmath>
#include <cstring>
#include <numbers>

#include "base/threads.h"

namespace torvane::media {
namespace {

using std::numbers::pi;

constexpr int kFractionBits = 18;
constexpr uint32_t kOne = 1 << kFractionBits;

// One pixel's red, green, blue and alpha, calculated with at once. Written so that the compiler
// finds the processor's instructions for it.
using Bytes = uint8_t __attribute__((vector_size(16)));
using Numbers = int32_t __attribute__((vector_size(16)));
using Colour = float __attribute__((vector_size(16)));

Colour colour_at(const uint8_t* pixel) {
  Numbers packed = {};
  std::memcpy(&packed, pixel, 4);
  const Bytes spread = __builtin_shufflevector(reinterpret_cast<Bytes>(packed), Bytes{}, 0, 16, 16,
                                               16, 1, 16, 16, 16, 2, 16, 16, 16, 3, 16, 16, 16);
  return __builtin_convertvector(reinterpret_cast<Numbers>(spread), Colour);
}

void write_rounded(Colour colour, uint8_t* pixel) {
  const auto bytes = reinterpret_cast<Bytes>(__builtin_convertvector(colour + 0.5f, Numbers));
  const Bytes packed =
      __builtin_shufflevector(bytes, bytes, 0, 4, 8, 12, 0, 4, 8, 12, 0, 4, 8, 12, 0, 4, 8, 12);
  std::memcpy(pixel, &packed, 4);
}

Colour between(Colour a, Colour b, float share_of_b) { return a + (b - a) * share_of_b; }

}  // namespace

double face_focal_length(uint32_t face_size) {
  return face_size / (2 * std::tan(kFaceFieldOfView / 2 * pi / 180));
}

constexpr double kHalf = std::numbers::sqrt2 / 2;  // the sine and cosine of half a right angle
const std::array<CubeFace, 6> kCubeFaces = {{
    {"front", {1, 0, 0, 0}, 0, true},
    {"back", {0, 0, 1, 0}, 2, true},
    {"left", {kHalf, 0, kHalf, 0}, 3, true},
    {"right", {kHalf, 0, -kHalf, 0}, 1, true},
    {"up", {kHalf, -kHalf, 0, 0}, 0, false},
    {"down", {kHalf, kHalf, 0, 0}, 0, false},
}};

CubeFaceRenderer::CubeFaceRenderer(PictureSize panorama, uint32_t face_size)
    : panorama_(panorama),
      face_size_(face_size),
      front_(size_t{face_size} * face_size),
      up_(front_.size()) {
  const double width = panorama.width, height = panorama.height;
  // Of a direction in the panorama. Pixels have their centres at halves.
  const auto place = [&](double x, double y, double z) {
    const double longitude = std::atan2(x, z), latitude = std::atan2(y, std::hypot(x, z));
    double u = (longitude / (2 * pi) + 0.5) * width - 0.5;
    if (u < 0) u += width;
    const double v = std::clamp((latitude / pi + 0.5) * height - 0.5, 0.0, height - 1);
    return Place{static_cast<uint32_t>(static_cast<uint64_t>(u * kOne)),
                 static_cast<uint32_t>(v * kOne)};
  };
  const double focal = face_focal_length(face_size);
  const auto on_face = [&](size_t pixel) { return (pixel + 0.5 - face_size / 2.0) / focal; };
  const auto make_row = [&](size_t row) -> Result<> {
    const double y = on_face(row);
    for (size_t column = 0; column < face_size; ++column) {
      const double x = on_face(column);
      front_[row * face_size + column] = place(x, y, 1);
      up_[row * face_size + column] = place(x, -1, y);
    }
    return {};
  };
  (void)parallel_for(face_size, {}, make_row);  // fails only when cancelled
}

Result<Picture> CubeFaceRenderer::render(const Picture& panorama, const CubeFace& face,
                                         const CancelToken& cancel) const {
  Picture result{.size = {.width = face_size_, .height = face_size_}, .channels = 4};
  result.samples.resize(result.row_bytes() * face_size_);
  const uint64_t around = uint64_t{panorama_.width} * kOne;
  const uint64_t turn = around / 4 * face.quarter_turns;
  const bool mirrored = face.name == "down";
  const uint32_t lowest = (panorama_.height - 1) * kOne;

  uint8_t* to = result.samples.data();
  for (size_t row = 0; row < face_size_; ++row) {
    TRY(cancel.check());
    const Place* place = (face.is_level ? front_ : up_).data() +
                         (mirrored ? face_size_ - 1 - row : row) * face_size_;
    for (const Place* end = place + face_size_; place != end; ++place, to += 4) {
      uint64_t x = place->x + turn;
      if (x >= around) x -= around;
      const uint32_t y = mirrored ? lowest - place->y : place->y;
      // The panorama goes on at its other side, but not above its first row or below its last.
      const size_t left = x / kOne, right = left + 1 == panorama_.width ? 0 : left + 1;
      const uint8_t* above = panorama.samples.data() + y / kOne * panorama.row_bytes();
      const uint8_t* below = y < lowest ? above + panorama.row_bytes() : above;
      const float x_share = (x % kOne) / float{kOne}, y_share = (y % kOne) / float{kOne};
      const Colour colour = between(
          between(colour_at(above + left * 4), colour_at(above + right * 4), x_share),
          between(colour_at(below + left * 4), colour_at(below + right * 4), x_share), y_share);
      write_rounded(colour, to);
    }
  }
  return result;
}

}  // namespace torvane::media
