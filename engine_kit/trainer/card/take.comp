#version 450
// Copies splats and their moments from a block to a list. Those that divide become one half, and
// the list gets the other; equals divide() in splat.cpp.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "projection.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers {
  uint first;  // splat of the block
  uint stride;
  uint ways;
  bool dividing;
};
layout(std430, set = 0, binding = 0) readonly buffer Ways { uvec2 from_to[]; };
layout(std430, set = 0, binding = 1) buffer Splats { vec4 splats[]; };
layout(std430, set = 0, binding = 2) buffer Moments { uvec4 moments[]; };
layout(std430, set = 0, binding = 3) writeonly buffer Taken { vec4 taken[]; };
layout(std430, set = 0, binding = 4) writeonly buffer TakenMoments { uvec4 taken_moments[]; };

void divide(uint place, uint i) {
  vec4 a = splats[place], b = splats[stride + place], c = splats[2 * stride + place];
  const Geometry splat = geometry(a, b, c);
  const vec3 scale = splat.scale;
  const uint axis = scale.x >= max(scale.y, scale.z) ? 0 : scale.y >= scale.z ? 1 : 2;
  // These numbers change the picture least.
  const vec3 half_way = 0.6 * axes_of(normalize(splat.rotation), exp(scale))[axis];
  vec3 smaller = scale;
  smaller[axis] += log(0.74);
  const float opacity = clamp(0.74 * sigmoid(splat.opacity), 0.01, 0.99);
  b.w = smaller.x;
  c.xyz = vec3(smaller.yz, log(opacity / (1 - opacity)));
  splats[place] = vec4(a.xyz + half_way, a.w);
  taken[i] = vec4(a.xyz - half_way, a.w);
  splats[stride + place] = taken[ways + i] = b;
  splats[2 * stride + place] = taken[2 * ways + i] = c;
}

void main() {
  const uint i = gl_GlobalInvocationID.x;
  if (i >= ways) return;
  const uint place = from_to[i].x - first;
  if (place >= stride) return;  // of another block
  for (uint plane = 0; plane < kPlanes; ++plane) {
    const uint at = plane * stride + place;
    taken[plane * ways + i] = splats[at];
    // The halves go their own ways: only the second moment still holds.
    if (dividing) moments[at] &= 0xffffu;
    taken_moments[plane * ways + i] = moments[at];
  }
  if (dividing) divide(place, i);
}
