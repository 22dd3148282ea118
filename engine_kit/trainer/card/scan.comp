#version 450
// Each group replaces the numbers of one row by the sums of those before them. A row has a number
// for each group of the kernel that wrote it.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(std430, set = 0, binding = 0) readonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 1) buffer Rows { uint rows[]; };
layout(std430, set = 0, binding = 2) writeonly buffer Totals { uint totals[]; };

// More than any card has room for. Sums end here instead of beginning anew.
const uint kMost = 1u << 30;
shared uint sums[kThreads];

void main() {
  const uint me = gl_LocalInvocationID.x, length = size.groups;
  const uint first = gl_WorkGroupID.x * length;
  uint before = 0;
  for (uint begin = 0; begin < length; begin += kThreads) {
    const uint i = begin + me;
    const uint value = i < length ? rows[first + i] : 0;
    uint sum = value;
    for (uint step = 1; step < kThreads; step *= 2) {
      sums[me] = sum;
      barrier();
      if (me >= step) sum = min(sum + sums[me - step], kMost);
      barrier();
    }
    sums[me] = sum;
    barrier();
    if (i < length) rows[first + i] = before + sum - value;
    before = min(before + sums[kThreads - 1], kMost);
    barrier();
  }
  if (me == 0) totals[gl_WorkGroupID.x] = before;
}
