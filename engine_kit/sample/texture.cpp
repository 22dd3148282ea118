#include "texture.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace sample {
namespace {

constexpr int kSize = 1024;

uint32_t scrambled(uint32_t x) {
  x = (x ^ (x >> 16)) * 0x7feb352du;
  x = (x ^ (x >> 15)) * 0x846ca68bu;
  return x ^ (x >> 16);
}

// 0 to 1, fixed for each place of a repeating grid.
float chance(uint32_t seed, int x, int y, int period) {
  const auto wrapped = [&](int i) { return static_cast<uint32_t>((i + period) % period); };
  return static_cast<float>(scrambled(seed + scrambled(wrapped(x) + 4099 * wrapped(y)))) / 4.3e9f;
}

float smooth_noise(uint32_t seed, float x, float y, int period) {
  const int left = static_cast<int>(x), top = static_cast<int>(y);
  const float fx = x - left, fy = y - top;
  const float sx = fx * fx * (3 - 2 * fx), sy = fy * fy * (3 - 2 * fy);
  const auto row = [&](int j) {
    return std::lerp(chance(seed, left, j, period), chance(seed, left + 1, j, period), sx);
  };
  return std::lerp(row(top), row(top + 1), sy);
}

// The irregular patch that a place belongs to, and how near its border is.
struct Patch {
  int x = 0, y = 0;
  float border = 0;
};

Patch patch_at(uint32_t seed, float x, float y, int patches) {
  Patch patch;
  float nearest = std::numeric_limits<float>::max(), second = nearest;
  for (int j = static_cast<int>(y) - 1; j <= static_cast<int>(y) + 1; ++j)
    for (int i = static_cast<int>(x) - 1; i <= static_cast<int>(x) + 1; ++i) {
      const float dx = i + 0.9f * chance(seed, i, j, patches) - x;
      const float dy = j + 0.9f * chance(seed + 1, i, j, patches) - y;
      const float distance = std::hypot(dx, dy);
      if (distance < nearest) {
        second = nearest;
        nearest = distance;
        patch.x = i, patch.y = j;
      } else {
        second = std::min(second, distance);
      }
    }
  patch.border = second - nearest;
  return patch;
}

Colour painted(uint32_t seed, Colour tint, int patches, int column, int row) {
  const float u = static_cast<float>(column) / kSize, v = static_cast<float>(row) / kSize;
  const Patch patch = patch_at(seed, u * patches, v * patches, patches);
  const auto varied = [&](float base, uint32_t channel) {
    return base + 0.2f * (chance(seed + 10 + channel, patch.x, patch.y, patches) - 0.5f);
  };
  float light = 0.45f + 0.6f * chance(seed + 20, patch.x, patch.y, patches) +
                0.3f * smooth_noise(seed + 2, u * 32, v * 32, 32) +
                0.2f * smooth_noise(seed + 3, u * 128, v * 128, 128);
  if (patch.border < 0.07f) light *= 0.5f;
  const Colour colour{varied(tint.red, 0), varied(tint.green, 1), varied(tint.blue, 2)};
  const auto bounded = [&](float value) { return std::clamp(value * light, 0.02f, 0.98f); };
  return {bounded(colour.red), bounded(colour.green), bounded(colour.blue)};
}

}  // namespace

Texture::Texture(uint32_t seed, Colour tint, int patches) {
  std::vector<Colour> level(kSize * kSize);
  for (int row = 0; row < kSize; ++row)
    for (int column = 0; column < kSize; ++column)
      level[row * kSize + column] = painted(seed * 1000, tint, patches, column, row);
  levels_.push_back(std::move(level));
  for (int size = kSize / 2; size >= 1; size /= 2) {
    const std::vector<Colour>& finer = levels_.back();
    std::vector<Colour> coarser(size * size);
    for (int row = 0; row < size; ++row)
      for (int column = 0; column < size; ++column) {
        const Colour* texel = &finer[2 * row * 2 * size + 2 * column];
        coarser[row * size + column] =
            (texel[0] + texel[1] + texel[2 * size] + texel[2 * size + 1]) * 0.25f;
      }
    levels_.push_back(std::move(coarser));
  }
}

Colour Texture::bilinear(size_t level, float u, float v) const {
  const int size = kSize >> level;
  const float x = (u - std::floor(u)) * size, y = (v - std::floor(v)) * size;
  const int left = static_cast<int>(x), top = static_cast<int>(y);
  const auto texel = [&](int i, int j) {
    return levels_[level][(j & (size - 1)) * size + (i & (size - 1))];
  };
  const float fx = x - left, fy = y - top;
  return (texel(left, top) * (1 - fx) + texel(left + 1, top) * fx) * (1 - fy) +
         (texel(left, top + 1) * (1 - fx) + texel(left + 1, top + 1) * fx) * fy;
}

Colour Texture::at(float u, float v, float width) const {
  const float level = std::clamp(std::log2(width * kSize), 0.0f, levels_.size() - 1.001f);
  const auto finer = static_cast<size_t>(level);
  const float share = level - static_cast<float>(finer);
  return bilinear(finer, u, v) * (1 - share) + bilinear(finer + 1, u, v) * share;
}

}  // namespace sample
