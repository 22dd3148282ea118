#version 450
// How many tiles the splats of each group touch, in order of depth.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(std430, set = 0, binding = 0) readonly buffer Sizes { Size visible; };
layout(std430, set = 0, binding = 1) readonly buffer Entries { uvec2 by_depth[]; };
layout(std430, set = 0, binding = 2) readonly buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 3) writeonly buffer Counts { uint counts[]; };

shared uint sum;

void main() {
  const uint me = gl_LocalInvocationID.x, group = gl_WorkGroupID.x;
  if (me == 0) sum = 0;
  barrier();
  uint mine = 0;
  const uint end = min((group + 1) * kItems, visible.items);
  for (uint i = group * kItems + me; i < end; i += kThreads) mine += count(tiles[by_depth[i].y]);
  atomicAdd(sum, mine);
  barrier();
  if (me == 0) counts[group] = sum;
}
