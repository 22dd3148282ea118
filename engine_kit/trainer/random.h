// Numbers that look random but follow from their seed alone, so that the processor and a card find
// the same ones, in any order.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace trainer {

inline uint32_t scatter(uint32_t v) {
  v = (v ^ v >> 16) * 0x85ebca6b;
  v = (v ^ v >> 13) * 0xc2b2ae35;
  return v ^ v >> 16;
}

// Normally distributed.
inline std::array<float, 3> random_normals(uint32_t seed) {
  const auto part = [&](uint32_t i) {
    return (float(scatter(4 * seed + i) >> 8) + 0.5f) / 0x1p24f;
  };
  const float first = std::sqrt(-2 * std::log(part(0))), second = std::sqrt(-2 * std::log(part(1)));
  const float turn = 6.2831853f * part(2);
  return {first * std::cos(turn), second * std::cos(6.2831853f * part(3)), first * std::sin(turn)};
}

}  // namespace trainer
