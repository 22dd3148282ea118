#version 450
// Adds up how many there are, for the kernels that take care of them: none when there is no room for
// all.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint parts, room; };
layout(std430, set = 0, binding = 0) readonly buffer Totals { uint totals[]; };
layout(std430, set = 0, binding = 1) writeonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 2) writeonly buffer Needed { uint needed; };

shared uint sums[kThreads];

void main() {
  const uint me = gl_LocalInvocationID.x;
  sums[me] = me < parts ? totals[me] : 0;
  for (uint half_size = kThreads / 2; half_size > 0; half_size /= 2) {
    barrier();
    if (me < half_size) sums[me] += sums[me + half_size];
  }
  if (me != 0) return;
  const uint items = sums[0] > room ? 0 : sums[0];
  size = Size((items + kItems - 1) / kItems, 1, 1, items);
  needed = sums[0];
}
