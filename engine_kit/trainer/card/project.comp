#version 450
// Equals project(). Also tells which tiles a splat touches, which are fewer than its rectangle has.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "projection.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers { uint first; };  // splat of the block
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Splats { vec4 splats[]; };
layout(std430, set = 0, binding = 2) writeonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 3) writeonly buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 4) writeonly buffer Entries { uvec2 by_depth[]; };

vec3 find_color(uint i, Geometry splat) {
  float basis[16];
  find_basis(splat.mean, view.camera, view.degree, basis);
  // Four coefficients fill three planes, from the last value of the plane before.
  vec4 before = vec4(0, 0, 0, splat.sh0);
  vec3 color = vec3(0.5);
  const int count = (view.degree + 1) * (view.degree + 1);
  for (int k = 0; k < count; k += 4) {
    const uint plane = 3 + 3 * k / 4;
    const vec4 a = splats[plane * view.stride + i];
    color += basis[k] * vec3(before.w, a.xy);
    if (k + 1 == count) break;
    const vec4 b = splats[(plane + 1) * view.stride + i];
    const vec4 c = splats[(plane + 2) * view.stride + i];
    color += basis[k + 1] * vec3(a.zw, b.x);
    color += basis[k + 2] * b.yzw;
    color += basis[k + 3] * c.xyz;
    before = c;
  }
  return color;
}

// Whether alpha reaches kLeastAlpha somewhere in the tile, whose pixels lie around the centre like
// this. It is greatest on the sides that are turned to the centre.
bool reaches(Footprint f, vec2 low, vec2 high) {
  const vec2 near = clamp(vec2(0), low, high);
  const float y = f.yy < 0 ? clamp(-0.5 * f.xy * near.x / f.yy, low.y, high.y) : near.y;
  const float x = f.xx < 0 ? clamp(-0.5 * f.xy * near.y / f.xx, low.x, high.x) : near.x;
  const float at_side = near.x * (f.xx * near.x + f.xy * y) + f.yy * y * y;
  const float at_end = near.y * (f.yy * near.y + f.xy * x) + f.xx * x * x;
  // A little more, because the picture's kernels round differently.
  return max(at_side, at_end) + f.peak > log2(kLeastAlpha) - 0.001;
}

bool project(uint i, out Footprint f, out Tiles t, out float depth) {
  const Geometry splat =
      geometry(splats[i], splats[view.stride + i], splats[2 * view.stride + i]);
  const float opacity = min(sigmoid(splat.opacity), kMostAlpha);
  if (!(opacity > kLeastAlpha)) return false;
  Shape s;
  if (!find_shape(splat, view.camera, s)) return false;
  depth = s.at.z;
  f.x = view.camera.fx * s.at.x / s.at.z + view.camera.cx;
  f.y = view.camera.fy * s.at.y / s.at.z + view.camera.cy;

  const vec2 reach = sqrt(max(2 * log(opacity / kLeastAlpha), 0)) * sqrt(vec2(s.xx, s.yy));
  const vec2 centre = vec2(f.x, f.y);
  const vec2 low = max(vec2(0), ceil(centre - reach - 0.5));
  const vec2 high =
      min(vec2(view.camera.width - 1, view.camera.height - 1), floor(centre + reach - 0.5));
  const float determinant = s.xx * s.yy - s.xy * s.xy;
  if (!(low.x <= high.x && low.y <= high.y && determinant > 0)) return false;
  f.xx = -0.5 * kLog2E * s.yy / determinant;
  f.xy = kLog2E * s.xy / determinant;
  f.yy = -0.5 * kLog2E * s.xx / determinant;
  f.peak = log2(opacity);
  if (!is_number(f.x + f.y + f.xx + f.xy + f.yy + f.peak)) return false;

  const uvec2 corner = uvec2(low) / kTile, size = uvec2(high) / kTile - corner + 1;
  t = Tiles(corner.x | corner.y << 16, size.x | size.y << 16, 0, 0);
  if (is_wide(t)) {
    for (uint row = 0; row < size.y; ++row) t.mask += tiles_in_row(f, t, row).y;
  } else {
    for (uint at = 0; at < size.x * size.y; ++at) {
      const vec2 begin = vec2((corner + uvec2(at % size.x, at / size.x)) * kTile) + 0.5 - centre;
      if (reaches(f, begin, begin + float(kTile - 1))) t.mask |= 1u << at;
    }
  }
  if (t.mask == 0) return false;
  const vec3 color = find_color(i, splat);
  f.color = pack(mix(vec3(0), color, greaterThan(color, vec3(0))));
  return true;
}

void main() {
  const uint i = gl_GlobalInvocationID.x, splat = first + i;
  if (i >= view.stride || splat >= view.splats) return;
  Footprint f;
  Tiles t;
  float depth;
  const bool seen = project(i, f, t, depth);
  if (seen) footprints[splat] = f;
  if (!seen) t = Tiles(0, 0, 0, 0);
  tiles[splat] = t;
  // As fine as sort_by_depth().
  by_depth[splat] = uvec2(seen ? floatBitsToUint(depth) >> 9 : kLeftOut, splat);
}
