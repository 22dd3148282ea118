#version 450
// Copies what take.comp has taken to where it belongs in a block.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers {
  uint first;  // splat of the block
  uint stride;
  uint ways;
};
layout(std430, set = 0, binding = 0) readonly buffer Ways { uvec2 from_to[]; };
layout(std430, set = 0, binding = 1) writeonly buffer Splats { vec4 splats[]; };
layout(std430, set = 0, binding = 2) writeonly buffer Moments { uvec4 moments[]; };
layout(std430, set = 0, binding = 3) readonly buffer Taken { vec4 taken[]; };
layout(std430, set = 0, binding = 4) readonly buffer TakenMoments { uvec4 taken_moments[]; };

void main() {
  const uint i = gl_GlobalInvocationID.x;
  if (i >= ways) return;
  const uint place = from_to[i].y - first;
  if (place >= stride) return;  // of another block
  for (uint plane = 0; plane < kPlanes; ++plane) {
    splats[plane * stride + place] = taken[plane * ways + i];
    moments[plane * stride + place] = taken_moments[plane * ways + i];
  }
}
