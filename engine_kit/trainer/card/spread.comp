#version 450
// Equals the middle of fill(): makes the pairs of tiles and splats, in order of depth.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Visible { Size visible; };
layout(std430, set = 0, binding = 2) readonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 3) readonly buffer Entries { uvec2 by_depth[]; };
layout(std430, set = 0, binding = 4) readonly buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 5) readonly buffer Firsts { uint firsts[]; };
layout(std430, set = 0, binding = 6) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 7) writeonly buffer Pairs { uvec2 pairs[]; };

// Whose pair it is: the last one that begins there or before.
uint find(uint pair) {
  uint low = 0, high = visible.items;
  while (high - low > 1) {
    const uint middle = (low + high) / 2;
    if (firsts[middle] <= pair) low = middle; else high = middle;
  }
  return low;
}

void main() {
  const uint group = gl_WorkGroupID.x, end = min((group + 1) * kItems, size.items);
  for (uint i = group * kItems + gl_LocalInvocationID.x; i < end; i += kThreads) {
    const uint splat = by_depth[find(i)].y;
    const Tiles t = tiles[splat];
    const uvec2 tile = tile_at(footprints[splat], t, i - t.first);
    pairs[i] = uvec2(tile.y * view.across + tile.x, splat);
  }
}
