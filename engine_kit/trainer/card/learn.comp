#version 450
// Adds up the sums of each visible splat of a block, and changes it and its moments. Equals
// backproject() in projection.cpp, then adapt() and shake() in adam.cpp, without ever writing
// the gradient.
#extension GL_EXT_control_flow_attributes : require
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"
#include "projection.glsl"
#include "random.glsl"

layout(local_size_x = kThreads) in;
layout(push_constant) uniform Numbers {
  uint first;  // splat of the block
  // How far a value may move.
  float mean_rate, rotation_rate, scale_rate, opacity_rate, color_rate, detail_rate;
  float first_correction, second_correction;
  float shaking;
  uint seed;  // another one in each step
};
layout(std430, set = 0, binding = 0) readonly buffer Views { View view; };
layout(std430, set = 0, binding = 1) readonly buffer Footprints { Footprint footprints[]; };
layout(std430, set = 0, binding = 2) readonly buffer AllTiles { Tiles tiles[]; };
layout(std430, set = 0, binding = 3) buffer Splats { vec4 splats[]; };
layout(std430, set = 0, binding = 4) buffer Moments { uvec4 moments[]; };  // see moments.h
layout(std430, set = 0, binding = 5) buffer Pulls { float pulls[]; };  // since the last refinement
layout(std430, set = 0, binding = 6) readonly buffer Sizes { Size pairs; };
const uint kFirstSums = 7;
#include "sums.glsl"
#include "totals.glsl"

const float kMomentum = 0.9, kSquareMomentum = 0.999;
const float kChannels = 3;

uint splat, place;  // among all, and in the block
vec4 stored(uint plane) { return splats[plane * view.stride + place]; }

// One step of Adam for the four values in a plane. The result is what they are now.
vec4 adapt(uint plane, vec4 gradient, vec4 rates) {
  const uint at = plane * view.stride + place;
  const uvec4 packed = moments[at];
  const vec4 first =
      kMomentum * uintBitsToFloat(packed & 0xffff0000u) + (1 - kMomentum) * gradient;
  const vec4 second = kSquareMomentum * uintBitsToFloat((packed & 0xffffu) << 15) +
                      (1 - kSquareMomentum) * gradient * gradient;
  // Up or down at random, or small changes would never add up.
  const uvec4 random = scatter(seed + 4 * (splat * kPlanes + plane) + uvec4(0, 1, 2, 3));
  moments[at] = (floatBitsToUint(first) + (random & 0xffffu) & 0xffff0000u) |
                floatBitsToUint(second) + (random >> 17) >> 15;
  const vec4 values = splats[at] - rates * (first * first_correction) /
                                       (sqrt(second * second_correction) + 1e-15);
  splats[at] = values;
  return values;
}

// The gradient of all but the colour; the result is the pull.
float backproject(Geometry splat, Total sums, out Geometry gradient) {
  Shape s;
  find_shape(splat, view.camera, s);
  // One that is as solid as can be is held there unless it is asked to fade.
  const float opacity = sigmoid(splat.opacity);
  gradient.opacity = opacity > kMostAlpha && sums.d < 0 ? 0 : sums.d * (1 - opacity);

  // Centre and inverse covariance, then the covariance: dC = -C⁻¹ d(C⁻¹) C⁻¹.
  const mat2 inverse = mat2(s.yy, -s.xy, -s.xy, s.xx) / (s.xx * s.yy - s.xy * s.xy);
  const vec2 d = inverse * vec2(sums.dx, sums.dy);
  const mat2 d_shape = 0.5 * inverse * mat2(sums.dxx, sums.dxy, sums.dxy, sums.dyy) * inverse;

  const vec3 d_axes_x = 2 * (d_shape[0][0] * s.axes_x + d_shape[0][1] * s.axes_y);
  const vec3 d_axes_y = 2 * (d_shape[0][1] * s.axes_x + d_shape[1][1] * s.axes_y);
  const mat3 d_axes = outerProduct(s.to_x, d_axes_x) + outerProduct(s.to_y, d_axes_y);
  const vec3 d_to_x = s.axes * d_axes_x, d_to_y = s.axes * d_axes_y;

  mat3 r;  // by the splat's rotation matrix
  for (int j = 0; j < 3; ++j) {
    gradient.scale[j] = dot(d_axes[j], s.axes[j]);
    r[j] = d_axes[j] * s.scale[j];
  }
  const vec3 turn = vec3(r[1][2] - r[2][1], r[2][0] - r[0][2], r[0][1] - r[1][0]);
  const vec3 v = s.q.yzw;
  const vec4 d_q = 2 * vec4(dot(v, turn), (r + transpose(r)) * v + s.q.x * turn -
                                              2 * (r[0][0] + r[1][1] + r[2][2]) * v);
  gradient.rotation = (d_q - dot(d_q, s.q) * s.q) * s.inverse_length;

  // The point in the camera's frame moves the centre and tilts the tangent plane.
  const Camera camera = view.camera;
  const vec3 ahead = camera_row(camera, 2);
  const vec2 focal = vec2(camera.fx, camera.fy);
  const vec2 d_slope = -focal / s.at.z * vec2(dot(d_to_x, ahead), dot(d_to_y, ahead));
  const vec2 d_seen = d * focal + mix(d_slope, vec2(0), s.bound);
  const vec3 d_at = vec3(d_seen, -dot(d_seen, s.at.xy / s.at.z) - dot(d_to_x, s.to_x) -
                                     dot(d_to_y, s.to_y)) / s.at.z;
  gradient.mean = d_at.x * camera_row(camera, 0) + d_at.y * camera_row(camera, 1) + d_at.z * ahead;
  return kChannels * length(d * vec2(camera.width, camera.height));
}

// A way at random within the splat's own shape. Faint ones go far, so that they find a place where
// they are needed; solid ones stay.
vec3 shake(Geometry splat, uint number) {
  const float reach = shaking * pow(1 - sigmoid(splat.opacity), 100);
  if (reach < 1e-6) return vec3(0);
  return axes_of(normalize(splat.rotation), exp(splat.scale)) * (reach * random_normals(number));
}

void main() {
  if (pairs.items == 0) return;  // there was no room for them
  place = gl_GlobalInvocationID.x;
  splat = first + place;
  Tiles seen_in = Tiles(0, 0, 0, 0);
  if (splat < view.splats) seen_in = tiles[splat];
  const Total total = add_up(seen_in);
  if (count(seen_in) == 0) return;

  const Geometry old = geometry(stored(0), stored(1), stored(2));
  Geometry d;
  pulls[splat] = max(pulls[splat], backproject(old, total, d));
  // A channel below black is held there unless it is asked to rise.
  const bvec3 black = equal(unpack(footprints[splat].color), vec3(0));
  const vec3 color = vec3(total.red, total.green, total.blue);
  const vec3 d_color = mix(color, min(color, 0), black);
  float basis[16];
  find_basis(old.mean, view.camera, view.degree, basis);

  const vec4 a = adapt(0, vec4(d.mean, d.rotation.x), vec4(vec3(mean_rate), rotation_rate));
  const vec4 b = adapt(1, vec4(d.rotation.yzw, d.scale.x), vec4(vec3(rotation_rate), scale_rate));
  const vec4 c = adapt(2, vec4(d.scale.yz, d.opacity, d_color.r * basis[0]),
                       vec4(vec2(scale_rate), opacity_rate, color_rate));
  splats[place].xyz = a.xyz + shake(geometry(a, b, c), seed + splat);

  const uint numbers = 3 * (view.degree + 1) * (view.degree + 1);
  [[unroll]] for (uint plane = 3; plane < kPlanes; ++plane) {
    const uint begin = 4 * plane - 11;  // of the colour's numbers
    if (begin >= numbers) break;
    vec4 slopes = vec4(0);
    [[unroll]] for (uint j = 0; j < 4; ++j) {
      const uint n = begin + j;
      if (n < numbers) slopes[j] = d_color[n % 3] * basis[n / 3];
    }
    adapt(plane, slopes, plane > 3 ? vec4(detail_rate) : vec4(vec2(color_rate), vec2(detail_rate)));
  }
}
