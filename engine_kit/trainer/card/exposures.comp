#version 450
// Adds up the loss that compare.comp has found, and equals better_gain() in loss.cpp and
// learn_exposure() in processor.cpp. A single group.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers {
  uint photo, photos;  // which of how many exposures
  uint parts_each;     // for each channel
  uint step;           // where the loss goes
};
layout(std430, set = 0, binding = 0) readonly buffer Parts { vec4 parts[]; };
layout(std430, set = 0, binding = 1) buffer Exposures { vec4 exposures[]; };  // and visits
layout(std430, set = 0, binding = 2) writeonly buffer Losses { float losses[]; };

shared vec4 sums[kThreads];

vec4 add_up(uint channel) {
  const uint me = gl_LocalInvocationID.x;
  vec4 sum = vec4(0);
  for (uint i = me; i < parts_each; i += kThreads) sum += parts[channel * parts_each + i];
  barrier();
  sums[me] = sum;
  for (uint step = kThreads / 2; step > 0; step /= 2) {
    barrier();
    if (me < step) sums[me] += sums[me + step];
  }
  barrier();
  return sums[0];
}

void main() {
  const float rate = min(0.5, 16 / exposures[photo].a);
  float loss = add_up(3).x;
  vec3 change;
  for (uint c = 0; c < 3; ++c) {
    const vec4 sum = add_up(c);
    loss += sum.x;
    const float brightness = sum.w + 1e-3;  // a black picture tells nothing
    const float excess = sum.y / (1 - kStructureShare) * sum.z / (brightness * brightness);
    change[c] = pow(clamp(1 - excess, 0.5, 2), rate);
  }
  if (gl_LocalInvocationID.x == 0) {
    losses[step] = loss;
    exposures[photo].a += 1;
  }
  // Were the mean free, the model could grow darker while all photos grow brighter.
  const vec3 share = pow(change, vec3(1 / float(photos)));
  for (uint i = gl_LocalInvocationID.x; i < photos; i += kThreads) {
    exposures[i].rgb *= (i == photo ? change : vec3(1)) / share;
  }
}
