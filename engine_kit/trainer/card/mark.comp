#version 450
// Marks splats of a block that nobody would miss by a pull below 0. Equals is_faint() and
// is_sound() in splat.cpp.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "projection.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers {
  uint first;  // splat of the block
  uint end;    // of all splats
  uint stride;
};
layout(std430, set = 0, binding = 0) readonly buffer Splats { vec4 splats[]; };
layout(std430, set = 0, binding = 1) buffer Pulls { float pulls[]; };

const float kFaint = -5.2933;  // logit of 0.005

void main() {
  const uint i = gl_GlobalInvocationID.x;
  if (i >= stride || first + i >= end) return;
  vec4 size = vec4(0);
  for (uint plane = 0; plane < kPlanes; ++plane) size += abs(splats[plane * stride + i]);
  const Geometry splat = geometry(splats[i], splats[stride + i], splats[2 * stride + i]);
  const bool sound = is_number(size.x + size.y + size.z + size.w) &&
                     dot(splat.rotation, splat.rotation) > 1e-12;
  if (!sound || splat.opacity < kFaint) pulls[first + i] = -1;
}
