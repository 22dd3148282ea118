#version 450
// Gives each splat the places of its pairs with tiles, in order of depth.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(std430, set = 0, binding = 0) readonly buffer Sizes { Size visible; };
layout(std430, set = 0, binding = 1) readonly buffer Entries { uvec2 by_depth[]; };
layout(std430, set = 0, binding = 2) buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 3) readonly buffer Counts { uint counts[]; };  // scanned
layout(std430, set = 0, binding = 4) writeonly buffer Firsts { uint firsts[]; };

shared uint sums[kThreads];

void main() {
  const uint me = gl_LocalInvocationID.x, group = gl_WorkGroupID.x;
  const uint begin = group * kItems, end = min(begin + kItems, visible.items);
  uint before = counts[group];
  for (uint first = begin; first < end; first += kThreads) {
    const uint i = first + me, splat = i < end ? by_depth[i].y : 0;
    const uint mine = i < end ? count(tiles[splat]) : 0;
    uint sum = mine;
    for (uint step = 1; step < kThreads; step *= 2) {
      sums[me] = sum;
      barrier();
      if (me >= step) sum += sums[me - step];
      barrier();
    }
    sums[me] = sum;
    barrier();
    if (i < end) tiles[splat].first = firsts[i] = before + sum - mine;
    before += sums[kThreads - 1];
    barrier();
  }
}
