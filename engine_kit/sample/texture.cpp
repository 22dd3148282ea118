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

// A number from 0 to 1 for each cell of a grid that repeats.
class Chances {
 public:
  Chances(uint32_t seed, int period) : period_(period) {
    for (int y = 0; y < period; ++y)
      for (int x = 0; x < period; ++x)
        values_.push_back(static_cast<float>(scrambled(seed + scrambled(x + 4099 * y))) / 4.3e9f);
  }

  // Up to one period beyond the grid.
  float at(int x, int y) const {
    const auto wrapped = [this](int i) {
      return i < 0 ? i + period_ : i < period_ ? i : i - period_;
    };
    return values_[wrapped(y) * period_ + wrapped(x)];
  }

  float smooth(float u, float v) const {
    const float x = u * period_, y = v * period_;
    const int left = static_cast<int>(x), top = static_cast<int>(y);
    const float fx = x - left, fy = y - top;
    const float sx = fx * fx * (3 - 2 * fx), sy = fy * fy * (3 - 2 * fy);
    const auto row = [&](int j) { return std::lerp(at(left, j), at(left + 1, j), sx); };
    return std::lerp(row(top), row(top + 1), sy);
  }

 private:
  int period_;
  std::vector<float> values_;
};

// Irregular patches of different colours with dark borders, and grain.
class Paint {
 public:
  Paint(uint32_t seed, Colour tint, int patches)
      : patches_(patches),
        tint_(tint),
        right_(seed, patches),
        down_(seed + 1, patches),
        red_(seed + 10, patches),
        green_(seed + 11, patches),
        blue_(seed + 12, patches),
        light_(seed + 20, patches),
        grain_(seed + 2, 32),
        fine_grain_(seed + 3, 128) {}

  Colour at(float u, float v) const {
    const Patch patch = patch_at(u * patches_, v * patches_);
    const auto varied = [&](float base, const Chances& chances) {
      return base + 0.2f * (chances.at(patch.x, patch.y) - 0.5f);
    };
    float light = 0.45f + 0.6f * light_.at(patch.x, patch.y) + 0.3f * grain_.smooth(u, v) +
                  0.2f * fine_grain_.smooth(u, v);
    if (patch.border < 0.07f) light *= 0.5f;
    const auto bounded = [&](float value) { return std::clamp(value * light, 0.02f, 0.98f); };
    return {bounded(varied(tint_.red, red_)), bounded(varied(tint_.green, green_)),
            bounded(varied(tint_.blue, blue_))};
  }

 private:
  struct Patch {
    int x = 0, y = 0;
    float border = 0;  // how near it is
  };

  Patch patch_at(float x, float y) const {
    Patch patch;
    float nearest = std::numeric_limits<float>::max(), second = nearest;
    for (int j = static_cast<int>(y) - 1; j <= static_cast<int>(y) + 1; ++j)
      for (int i = static_cast<int>(x) - 1; i <= static_cast<int>(x) + 1; ++i) {
        const float dx = i + 0.9f * right_.at(i, j) - x;
        const float dy = j + 0.9f * down_.at(i, j) - y;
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

  int patches_;
  Colour tint_;
  Chances right_, down_, red_, green_, blue_, light_, grain_, fine_grain_;
};

}  // namespace

Texture::Texture(uint32_t seed, Colour tint, int patches) {
  const Paint paint(seed * 1000, tint, patches);
  std::vector<Colour> level(kSize * kSize);
  for (int row = 0; row < kSize; ++row)
    for (int column = 0; column < kSize; ++column)
      level[row * kSize + column] =
          paint.at(static_cast<float>(column) / kSize, static_cast<float>(row) / kSize);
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
