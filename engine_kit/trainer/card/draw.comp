#version 450
// Equals draw_tile(): each group draws a tile, each thread four pixels of a row.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

const uint kAcross = 4, kStrips = kTile / kAcross;  // pixels of a thread, threads of a row
const uint kHelpers = kTile * kStrips;
const vec4 kPlaces = vec4(0, 1, 2, 3);

layout(local_size_x = kHelpers) in;
layout(push_constant) uniform Numbers { uint first; };  // tile
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 2) readonly buffer Begins { uint begins[]; };
layout(std430, set = 0, binding = 3) readonly buffer Pairs { uvec2 pairs[]; };
layout(std430, set = 0, binding = 4) writeonly buffer Picture { vec4 picture[]; };
layout(std430, set = 0, binding = 5) writeonly buffer Ends { uint ends[]; };  // of what is seen

struct Seen {
  float x, y;  // centre, from the tile's corner
  float xx, xy, yy, peak;
  float red, green, blue;
  int top, bottom;  // rows
};
shared Seen seen[kHelpers];
shared uint lit;  // the last batch after which a pixel still had light, counted from 1

Seen look_at(uint splat, uvec2 tile) {
  const Footprint f = footprints[splat];
  const vec3 color = unpack(f.color);
  const float x = f.x - float(tile.x * kTile), y = f.y - float(tile.y * kTile);
  // How far up and down alpha can be seen; a little more where rounding leaves that open.
  const float fall = f.xy * f.xy / (4 * f.xx) - f.yy + 4e-7 * f.yy;
  const float reach = sqrt((f.peak - log2(kLeastAlpha)) / max(fall, 1e-20));
  const int top = int(clamp(ceil(y - reach - 0.5), 0, kTile));
  const int bottom = int(clamp(floor(y + reach - 0.5), -1, kTile - 1));
  return Seen(x, y, f.xx, f.xy, f.yy, f.peak, color.r, color.g, color.b, top, bottom);
}

void main() {
  const uint me = gl_LocalInvocationID.x, t = first + gl_WorkGroupID.x;
  const uvec2 tile = uvec2(t % view.across, t / view.across);
  const int row = int(me / kStrips);
  const uint left = me % kStrips * kAcross;
  const uint x = tile.x * kTile + left, y = tile.y * kTile + row;
  const uint width = view.camera.width, height = view.camera.height;

  vec4 red = vec4(0), green = vec4(0), blue = vec4(0), light;
  for (uint n = 0; n < kAcross; ++n) light[n] = x + n < width && y < height ? 1 : 0;
  if (me == 0) lit = 0;
  const uint end = begins[t + 1];
  uint done = begins[t];
  for (uint batch = 1; done < end; ++batch) {
    const uint count = min(kHelpers, end - done);
    if (me < count) seen[me] = look_at(pairs[done + me].y, tile);
    barrier();
    for (uint i = 0; i < count; ++i) {
      const Seen s = seen[i];
      if (row < s.top || row > s.bottom) continue;
      const float dx = float(left) + 0.5 - s.x, dy = float(row) + 0.5 - s.y;
      // In the n-th pixel alpha is 2 to the power of constant + linear n + s.xx n².
      const float linear = 2 * s.xx * dx + s.xy * dy;
      const float constant = dx * (s.xx * dx + s.xy * dy) + (s.yy * dy * dy + s.peak);
      const vec4 alpha = exp2(constant + kPlaces * (linear + kPlaces * s.xx));
      vec4 weight;
      for (uint n = 0; n < kAcross; ++n) {
        const bool visible = alpha[n] >= kLeastAlpha && light[n] > kDark;
        weight[n] = visible ? min(alpha[n], kMostAlpha) * light[n] : 0;
      }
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
