// Both moments of a value in one word: the first in its upper half, the second, which has no sign,
// in the lower one. They keep the range of a float and its leading eight binary digits; learn.comp
// rounds up or down at random, so that small changes add up.
#pragma once

#include <bit>
#include <cstdint>

namespace trainer::card {

inline uint32_t pack_moments(float first, float second) {
  return (std::bit_cast<uint32_t>(first) & 0xffff0000) | std::bit_cast<uint32_t>(second) >> 15;
}
inline float first_moment(uint32_t both) { return std::bit_cast<float>(both & 0xffff0000); }
inline float second_moment(uint32_t both) { return std::bit_cast<float>((both & 0xffff) << 15); }

}  // namespace trainer::card
