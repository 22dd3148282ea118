#version 450
// Equals draw_tile(): each group draws a tile, each thread four pixels of a row.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "seen.glsl"

layout(local_size_x = kHelpers) in;
layout(push_constant) uniform Numbers { uint first; };  // tile
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 2) readonly buffer Begins { uint begins[]; };
layout(std430, set = 0, binding = 3) readonly buffer Pairs { uvec2 pairs[]; };
layout(std430, set = 0, binding = 4) writeonly buffer Picture { vec4 picture[]; };
layout(std430, set = 0, binding = 5) writeonly buffer Ends { uint ends[]; };  // of what is seen

shared uint lit;  // the last batch after which a pixel still had light, counted from 1
shared Seen seen[kHelpers];

void main() {
  const uint me = gl_LocalInvocationID.x, t = first + gl_WorkGroupID.x;
  const uvec2 tile = uvec2(t % view.across, t / view.across);
  const int row = int(me / kStrips);
  const uint left = me % kStrips * kAcross;
  const vec2 centre = vec2(left, row) + 0.5;  // of the first pixel
  const uint x = tile.x * kTile + left, y = tile.y * kTile + row;
  const uint width = view.camera.width, height = view.camera.height;

  vec4 red = vec4(0), green = vec4(0), blue = vec4(0), light;
  for (uint n = 0; n < kAcross; ++n) light[n] = x + n < width && y < height ? 1 : 0;
  const uint end = begins[t + 1];
  uint done = begins[t];
  for (uint batch = 1; done < end; ++batch) {
    const uint count = min(kHelpers, end - done);
    if (me < count) {
      seen[me] = look_at(0, footprints[pairs[done + me].y], tile);
    }
    if (me == 0 && batch == 1) lit = 0;
    barrier();
    for (uint i = 0; i < count; ++i) {
      const Seen s = seen[i];
      if (row < s.top || row > s.bottom) continue;
      const vec4 alpha = alpha_at(s, centre.x - s.x, centre.y - s.y);
      const vec4 weight = visible(alpha, light) * light;
      red += weight * s.red;
      green += weight * s.green;
      blue += weight * s.blue;
      light -= weight;
    }
    done += count;
    if (any(greaterThan(light, vec4(kDark)))) lit = batch;
    barrier();
    if (lit < batch) break;
  }
  for (uint n = 0; n < kAcross; ++n) {
    if (x + n < width && y < height) {
      picture[y * width + x + n] = vec4(red[n], green[n], blue[n], light[n]);
    }
  }
  if (me == 0) ends[t] = done;
}
