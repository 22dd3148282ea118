#version 450
// Each group replaces the numbers of one row by the sums of those before them.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint length; };
layout(std430, set = 0, binding = 0) buffer Rows { uint rows[]; };
layout(std430, set = 0, binding = 1) writeonly buffer Totals { uint totals[]; };

shared uint sums[kThreads];

void main() {
  const uint me = gl_LocalInvocationID.x, first = gl_WorkGroupID.x * length;
  uint before = 0;
  for (uint begin = 0; begin < length; begin += kThreads) {
    const uint i = begin + me;
    const uint value = i < length ? rows[first + i] : 0;
    uint sum = value;
    for (uint step = 1; step < kThreads; step *= 2) {
      sums[me] = sum;
      barrier();
      if (me >= step) sum += sums[me - step];
      barrier();
    }
    sums[me] = sum;
    barrier();
    if (i < length) rows[first + i] = before + sum - value;
    before += sums[kThreads - 1];
    barrier();
  }
  if (me == 0) totals[gl_WorkGroupID.x] = before;
}
