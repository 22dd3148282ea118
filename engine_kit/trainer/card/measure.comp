#version 450
// Equals measure_tile() in renderer.cpp: from the gradient of each pixel the nine sums of each
// splat, here over one tile for each group. A few splats at a time: first each thread sums up over
// the four pixels of a row that are its own, then each takes one kind of sum of one splat and goes
// down half of the rows.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "seen.glsl"

const uint kTogether = 5, kKinds = 6;  // splats, and their sums over a row
const uint kBatch = 8 * kTogether;     // splats that are read from the card's memory at once
const uint kHalf = kHelpers / 2;       // of the threads, for half of the rows

layout(local_size_x = kHelpers) in;
layout(push_constant) uniform Numbers { uint first; };  // tile
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 2) readonly buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 3) readonly buffer Begins { uint begins[]; };
layout(std430, set = 0, binding = 4) readonly buffer Ends { uint ends[]; };  // of what is seen
layout(std430, set = 0, binding = 5) readonly buffer Pairs { uvec2 pairs[]; };
layout(std430, set = 0, binding = 6) readonly buffer Picture { vec4 picture[]; };
layout(std430, set = 0, binding = 7) readonly buffer Gradient { float gradient[]; };  // in planes
const uint kFirstSums = 8;
#include "sums.glsl"

shared Seen seen[kBatch];
// One longer than needed, so that those who add up read from different banks.
const uint kStride = kHelpers + 1;
shared float parts[kTogether * kKinds * kStride];
shared vec3 totals[2][kTogether * kKinds];  // of each half: times 1, dy, dy²

void main() {
  const uint me = gl_LocalInvocationID.x, t = first + gl_WorkGroupID.x;
  const uvec2 tile = uvec2(t % view.across, t / view.across);
  const int row = int(me / kStrips);
  const uint left = me % kStrips * kAcross;
  const vec2 centre = vec2(left, row) + 0.5;  // of the first pixel

  // What lies behind a splat is the finished picture without what has been passed; only its product
  // with the gradient is needed.
  vec4 slopes[4], behind = vec4(0), light = vec4(kDark);
  const uint width = view.camera.width, height = view.camera.height;
  const uint x = tile.x * kTile + left, y = tile.y * kTile + row;
  for (uint i = 0; i < kAcross; ++i) {
    const bool inside = x + i < width && y < height;
    for (uint c = 0; c < 4; ++c) {
      slopes[c][i] = inside ? gradient[(c * height + y) * width + x + i] : 0;
    }
    if (!inside) continue;
    light[i] = 1;
    behind[i] = dot(picture[y * width + x + i],
                    vec4(slopes[0][i], slopes[1][i], slopes[2][i], slopes[3][i]));
  }

  const uint dark = ends[t];
  for (uint at = begins[t]; at < dark; at += kTogether) {
    const uint batch_at = (at - begins[t]) % kBatch, count = min(kTogether, dark - at);
    if (batch_at == 0) {
      barrier();
      if (me < min(kBatch, dark - at)) {
        const uint splat = pairs[at + me].y;
        const Footprint f = footprints[splat];
        seen[me] = look_at(place_of(f, tiles[splat], tile), f, tile);
      }
      barrier();
    }
    for (uint i = 0; i < count; ++i) {
      const Seen s = seen[batch_at + i];
      float over_row[kKinds] = {0, 0, 0, 0, 0, 0};
      if (row >= s.top && row <= s.bottom) {
        const float dx = centre.x - s.x, dy = centre.y - s.y;
        const vec4 weight = visible(alpha_at(s, dx, dy), light) * light;
        const vec4 shine = slopes[0] * s.red + slopes[1] * s.green + slopes[2] * s.blue;
        behind -= weight * shine;
        light -= weight;
        const vec4 d = weight * (shine - behind / light);
        const float sum = d.x + d.y + d.z + d.w, first = d.y + 2 * d.z + 3 * d.w;
        over_row[0] = sum;
        over_row[1] = first + dx * sum;
        over_row[2] = d.y + 4 * d.z + 9 * d.w + dx * (first + over_row[1]);
        for (uint c = 0; c < 3; ++c) over_row[3 + c] = dot(weight, slopes[c]);
      }
      for (uint k = 0; k < kKinds; ++k) parts[(i * kKinds + k) * kStride + me] = over_row[k];
    }
    barrier();
    const uint half_of_rows = me / kHalf, sum_of = me % kHalf;
    if (sum_of < count * kKinds) {
      const uint begin = sum_of * kStride + half_of_rows * kHalf;
      vec3 sum = vec3(0);  // times 1, r, r²
      for (uint r = 0; r < kTile / 2; ++r) {
        float part = 0;
        for (uint i = 0; i < kStrips; ++i) part += parts[begin + r * kStrips + i];
        sum += part * vec3(1, r, r * r);
      }
      // The same with dy in the place of r.
      const float dy = float(half_of_rows * kTile / 2) + 0.5 - seen[batch_at + sum_of / kKinds].y;
      const float first = sum.y + dy * sum.x;
      totals[half_of_rows][sum_of] = vec3(sum.x, first, sum.z + dy * (sum.y + first));
    }
    barrier();
    if (me < count) {
      vec3 all[kKinds];
      for (uint k = 0; k < kKinds; ++k) {
        all[k] = totals[0][me * kKinds + k] + totals[1][me * kKinds + k];
      }
      write_sums(seen[batch_at + me].place,
                 Sums(all[0].x, all[1].x, all[0].y, all[2].x, all[1].y, all[0].z,
                      pack(vec3(all[3].x, all[4].x, all[5].x))));
    }
  }
  for (uint i = dark + me; i < begins[t + 1]; i += kHelpers) {
    const uint splat = pairs[i].y;
    write_sums(place_of(footprints[splat], tiles[splat], tile), Sums(0, 0, 0, 0, 0, 0, uvec2(0)));
  }
}
