// Eight numbers at once. The compiler makes the best of it for each kind of processor that
// FOR_EACH_CPU names; the right version is chosen when the program starts. Each of them passes such
// vectors in its own way, so a function that takes or gives one by value has to be INLINE.
#pragma once

#include <cstdint>
#include <vector>

#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)  // which isn't there yet for the choice
#define FOR_EACH_CPU [[gnu::target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")]]
#else
#define FOR_EACH_CPU
#endif
#define INLINE [[gnu::always_inline]] inline

namespace trainer {

constexpr int kLanes = 8;
typedef float Lanes __attribute__((vector_size(4 * kLanes), may_alias));
typedef int32_t Bits __attribute__((vector_size(4 * kLanes)));

// 2^x for x up to 0. Exact to five digits, which is more than a picture shows.
INLINE Lanes power_of_two(Lanes x) {
  constexpr float kRound = 12582912;  // adding it leaves a whole number in the low bits
  x = x < -100 ? Lanes{} - 100 : x;
  const Lanes whole = x + kRound;
  const Lanes f = x - (whole - kRound);
  const Lanes fraction =
      1 + f * (0.69314718f +
               f * (0.24022651f + f * (0.05550411f + f * (0.00961813f + f * 0.00133336f))));
  return (Lanes)((Bits)fraction + ((Bits)whole << 23));
}

INLINE float sum(Lanes v) {
  return ((v[0] + v[4]) + (v[1] + v[5])) + ((v[2] + v[6]) + (v[3] + v[7]));
}
// The sums of eight vectors at once, in far fewer steps.
INLINE Lanes sum_each(Lanes a, Lanes b, Lanes c, Lanes d, Lanes e, Lanes f, Lanes g, Lanes h) {
  const auto halves = [](Lanes x, Lanes y) __attribute__((always_inline)) {
    return __builtin_shuffle(x, y, Bits{0, 1, 2, 3, 8, 9, 10, 11}) +
           __builtin_shuffle(x, y, Bits{4, 5, 6, 7, 12, 13, 14, 15});
  };
  const auto pairs = [](Lanes x, Lanes y) __attribute__((always_inline)) {
    return __builtin_shuffle(x, y, Bits{0, 2, 8, 10, 4, 6, 12, 14}) +
           __builtin_shuffle(x, y, Bits{1, 3, 9, 11, 5, 7, 13, 15});
  };
  return pairs(pairs(halves(a, e), halves(b, f)), pairs(halves(c, g), halves(d, h)));
}

}  // namespace trainer
