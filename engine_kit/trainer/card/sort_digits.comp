#version 450
// Sorting by eight bits, last part: puts each entry in its place. Equal ones keep their order.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint shift; };
layout(std430, set = 0, binding = 0) readonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 1) readonly buffer From { uvec2 from[]; };
layout(std430, set = 0, binding = 2) readonly buffer Rows { uint rows[]; };      // scanned
layout(std430, set = 0, binding = 3) readonly buffer Totals { uint totals[]; };  // of the rows
layout(std430, set = 0, binding = 4) writeonly buffer To { uvec2 to[]; };

shared uint places[kThreads];  // of the next entry with each digit
shared uint owners[8][kThreads];  // for each digit the threads that have it, bit by bit

void main() {
  const uint me = gl_LocalInvocationID.x, group = gl_WorkGroupID.x;
  uint sum = totals[me];
  for (uint step = 1; step < kThreads; step *= 2) {
    places[me] = sum;
    barrier();
    if (me >= step) sum += places[me - step];
    barrier();
  }
  places[me] = sum - totals[me] + rows[me * size.groups + group];

  const uint word = me / 32, bit = 1u << me % 32;
  const uint begin = group * kItems, end = min(begin + kItems, size.items);
  for (uint first = begin; first < end; first += kThreads) {
    for (uint w = 0; w < 8; ++w) owners[w][me] = 0;
    barrier();
    const uvec2 entry = first + me < end ? from[first + me] : uvec2(kLeftOut);
    const uint digit = entry.x >> shift & 255;
    if (entry.x != kLeftOut) atomicOr(owners[word][digit], bit);
    barrier();
    if (entry.x != kLeftOut) {
      uint place = places[digit] + bitCount(owners[word][digit] & (bit - 1));
      for (uint w = 0; w < word; ++w) place += bitCount(owners[w][digit]);
      to[place] = entry;
    }
    barrier();
    uint count = 0;
    for (uint w = 0; w < 8; ++w) count += bitCount(owners[w][me]);
    places[me] += count;
  }
}
