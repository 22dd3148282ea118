#version 450
// Equals the end of fill(): where each tile's pairs begin, and with the next one's beginning end.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 2) readonly buffer Pairs { uvec2 pairs[]; };
layout(std430, set = 0, binding = 3) writeonly buffer Begins { uint begins[]; };

void main() {
  const uint tile = gl_GlobalInvocationID.x;
  if (tile > view.across * view.down) return;
  uint low = 0, high = size.items;
  while (low < high) {
    const uint middle = (low + high) / 2;
    if (pairs[middle].x < tile) low = middle + 1; else high = middle;
  }
  begins[tile] = low;
}
