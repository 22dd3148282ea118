#version 450
// Sorting by eight bits, first part: how often each group has each digit. One row for each digit.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint shift; };
layout(std430, set = 0, binding = 0) readonly buffer Sizes { Size size; };
layout(std430, set = 0, binding = 1) readonly buffer Entries { uvec2 entries[]; };
layout(std430, set = 0, binding = 2) writeonly buffer Rows { uint rows[]; };

shared uint counts[kThreads];

void main() {
  const uint me = gl_LocalInvocationID.x, group = gl_WorkGroupID.x;
  counts[me] = 0;
  barrier();
  const uint end = min((group + 1) * kItems, size.items);
  for (uint i = group * kItems + me; i < end; i += kThreads) {
    const uint key = entries[i].x;
    if (key != kLeftOut) atomicAdd(counts[key >> shift & 255], 1);
  }
  barrier();
  rows[me * size.groups + group] = counts[me];
}
