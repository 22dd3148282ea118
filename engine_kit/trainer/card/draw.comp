#version 450
// Equals draw_tile(): each group draws a tile, each thread a pixel.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint first; };  // tile
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 2) readonly buffer Begins { uint begins[]; };
layout(std430, set = 0, binding = 3) readonly buffer Pairs { uvec2 pairs[]; };
layout(std430, set = 0, binding = 4) writeonly buffer Picture { vec4 picture[]; };
layout(std430, set = 0, binding = 5) writeonly buffer Ends { uint ends[]; };  // of what is seen

shared Footprint batch[kBatch];
shared uint lit;  // the last batch after which a pixel still had light, counted from 1

void main() {
  const uint me = gl_LocalInvocationID.x, tile = first + gl_WorkGroupID.x;
  const uvec2 at = uvec2(tile % view.across, tile / view.across) * kTile + pixel_of(me);
  const vec2 centre = vec2(at) + 0.5;
  const uint begin = begins[tile], end = begins[tile + 1];
  if (me == 0) lit = 0;
  vec3 color = vec3(0);
  const bool inside = at.x < view.camera.width && at.y < view.camera.height;
  float light = inside ? 1 : 0;
  uint done = begin;
  for (uint count = 1; done < end; ++count) {
    const uint size = min(kBatch, end - done);
    if (me < size) batch[me] = footprints[pairs[done + me].y];
    barrier();
    for (uint i = 0; i < size && light > kDark; ++i) {
      const float alpha = alpha_at(batch[i], centre);
      if (alpha == 0) continue;
      const float weight = alpha * light;
      color += weight * unpack(batch[i].color);
      light -= weight;
    }
    done += size;
    if (light > kDark) lit = count;
    barrier();
    if (lit < count) break;
  }
  if (inside) picture[at.y * view.camera.width + at.x] = vec4(color, light);
  if (me == 0) ends[tile] = done;
}
