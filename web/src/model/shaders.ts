// Drawing takes two steps. The first goes once through the splats that are to be seen, the farthest
// first, and finds where each stands in the picture, as what ellipse and in what colour: 16 bytes.
// The second draws them in this order.
import { colours, sizes, texture_width } from './pack';

const start = /* glsl */ `#version 300 es
precision highp float;
precision highp int;
precision highp usampler2D;
`;

export const fill = /* glsl */ `${start}
in vec2 corner;
void main(void) { gl_Position = vec4(corner, 0.0, 1.0); }
`;

export const find_ellipses = (bands: number) => /* glsl */ `${start}
#define BANDS ${bands}
out uvec4 ellipse;
uniform usampler2D splat_order, splat_place, splat_form, splat_kept, splat_selected;
#if BANDS > 0
uniform usampler2D splat_angles_1;
#endif
#if BANDS > 1
uniform usampler2D splat_angles_2;
#endif
#if BANDS > 2
uniform usampler2D splat_angles_3;
#endif
uniform float splat_count;
uniform mat4 splat_to_view;     // from the file's coordinates
uniform mat4 splat_projection;
uniform vec3 splat_camera;      // in the file's coordinates
uniform vec4 splat_picture;     // width and height in pixels, 1 without perspective, size of a splat
uniform vec3 splat_highlight;
uniform mat4 splat_photos;      // four that were taken near the eye: their places, and how much each counts
uniform mat4 splat_photo_views; // where they look, and how far away begins what they show
uniform float splat_photo_edge; // the cosine of how far aside they show something; 2 where there are none

vec2 parts(uint bits, float from, float range) {
  return vec2(bits & 65535u, bits >> 16) * (range / 65535.0) + from;
}
float signed_part(uint bits) { return float(int(bits << 16) >> 16) / 32767.0; }
vec4 signed_bytes(uint bits) {
  return vec4(ivec4(bits << 24, bits << 16, bits << 8, bits) >> 24) / 127.0;
}
bool has(usampler2D bits, uint splat) {
  uint at = splat >> 3;
  return (texelFetch(bits, ivec2(at % ${texture_width}u, at / ${texture_width}u), 0).r >> (splat & 7u) & 1u) != 0u;
}

// Before what the photos show there is nothing that they don't show.
float seen_in_photos(vec3 centre) {
  if (splat_photo_edge > 1.0) return 1.0;
  float seen = 0.0;
  for (int i = 0; i < 4; ++i) {
    vec3 way = centre - splat_photos[i].xyz;
    float depth = dot(way, splat_photo_views[i].xyz);
    float shown = smoothstep(0.0, 0.05, depth / length(way) - splat_photo_edge);
    seen += splat_photos[i].w * max(shown, smoothstep(0.9, 1.0, depth / splat_photo_views[i].w));
  }
  return smoothstep(0.5, 0.95, seen);
}

#if BANDS > 0
vec3 colour_from(vec3 d, ivec2 at) {
  uvec4 a = texelFetch(splat_angles_1, at, 0);
  uvec4 last = a;
  vec4 a0 = signed_bytes(a.x), a1 = signed_bytes(a.y), a2 = signed_bytes(a.z);
  vec3 sum = 0.4886025 * (-d.y * a0.xyz + d.z * vec3(a0.w, a1.xy) - d.x * vec3(a1.zw, a2.x));
  #if BANDS > 1
    uvec4 b = last = texelFetch(splat_angles_2, at, 0);
    vec4 a3 = signed_bytes(a.w), b0 = signed_bytes(b.x), b1 = signed_bytes(b.y);
    float xx = d.x * d.x, yy = d.y * d.y, zz = d.z * d.z;
    sum += 1.0925485 * d.x * d.y * a2.yzw - 1.0925485 * d.y * d.z * a3.xyz +
           0.3153916 * (2.0 * zz - xx - yy) * vec3(a3.w, b0.xy) -
           1.0925485 * d.x * d.z * vec3(b0.zw, b1.x) + 0.5462742 * (xx - yy) * b1.yzw;
  #endif
  #if BANDS > 2
    uvec4 c = last = texelFetch(splat_angles_3, at, 0);
    vec4 b2 = signed_bytes(b.z), b3 = signed_bytes(b.w);
    vec4 c0 = signed_bytes(c.x), c1 = signed_bytes(c.y), c2 = signed_bytes(c.z), c3 = signed_bytes(c.w);
    sum += -0.5900436 * d.y * (3.0 * xx - yy) * b2.xyz + 2.8906114 * d.x * d.y * d.z * vec3(b2.w, b3.xy) -
           0.4570458 * d.y * (4.0 * zz - xx - yy) * vec3(b3.zw, c0.x) +
           0.3731763 * d.z * (2.0 * zz - 3.0 * xx - 3.0 * yy) * c0.yzw -
           0.4570458 * d.x * (4.0 * zz - xx - yy) * c1.xyz + 1.4453057 * d.z * (xx - yy) * vec3(c1.w, c2.xy) -
           0.5900436 * d.x * (xx - 3.0 * yy) * vec3(c2.zw, c3.x);
  #endif
  return sum * uintBitsToFloat(last.w & 0xffff0000u);
}
#endif

void main(void) {
  ivec2 pixel = ivec2(gl_FragCoord.xy);
  ellipse = uvec4(0);
  if (pixel.y * ${texture_width} + pixel.x >= int(splat_count)) return;
  uint splat = texelFetch(splat_order, pixel, 0).r;
  if (!has(splat_kept, splat)) return;
  ivec2 at = ivec2(splat % ${texture_width}u, splat / ${texture_width}u);
  uvec4 place = texelFetch(splat_place, at, 0);
  vec3 centre = uintBitsToFloat(place.xyz);
  vec3 view = (splat_to_view * vec4(centre, 1.0)).xyz;
  vec4 projected = splat_projection * vec4(view, 1.0);
  vec2 in_picture = projected.xy / projected.w;
  if (!(projected.w > 0.0) || any(greaterThan(abs(in_picture), vec2(3.0)))) return;

  uvec4 form = texelFetch(splat_form, at, 0);
  vec2 rest = parts(form.w, ${colours.from.toFixed(1)}, ${colours.range.toFixed(1)});
  float alpha = float(form.w >> 16) / 65535.0;
  alpha *= seen_in_photos(centre);
  if (alpha <= 1.0 / 255.0) return;

  // The three axes of the splat, as they lie in the picture.
  vec3 size = splat_picture.w * exp(vec3(parts(form.x, ${sizes.from.toFixed(1)}, ${sizes.range.toFixed(1)}),
                                         parts(form.y, ${sizes.from.toFixed(1)}, ${sizes.range.toFixed(1)}).x));
  vec3 q = vec3(signed_part(place.w), signed_part(place.w >> 16), signed_part(form.y >> 16));
  float w = sqrt(max(0.0, 1.0 - dot(q, q)));
  mat3 turn = mat3(1.0 - 2.0 * (q.y * q.y + q.z * q.z), 2.0 * (q.x * q.y + w * q.z), 2.0 * (q.x * q.z - w * q.y),
                   2.0 * (q.x * q.y - w * q.z), 1.0 - 2.0 * (q.x * q.x + q.z * q.z), 2.0 * (q.y * q.z + w * q.x),
                   2.0 * (q.x * q.z + w * q.y), 2.0 * (q.y * q.z - w * q.x), 1.0 - 2.0 * (q.x * q.x + q.y * q.y));
  mat3 axes = mat3(splat_to_view) * turn;
  vec2 focal = 0.5 * splat_picture.xy * vec2(splat_projection[0][0], splat_projection[1][1]);
  vec2 slope = vec2(0.0);
  if (splat_picture.z == 0.0) {
    focal /= -view.z;
    vec2 edge = 1.3 / vec2(splat_projection[0][0], splat_projection[1][1]);
    slope = clamp(view.xy / -view.z, -edge, edge);
  }
  vec3 across = focal.x * size * vec3(axes[0].x + slope.x * axes[0].z, axes[1].x + slope.x * axes[1].z, axes[2].x + slope.x * axes[2].z);
  vec3 upward = focal.y * size * vec3(axes[0].y + slope.y * axes[0].z, axes[1].y + slope.y * axes[1].z, axes[2].y + slope.y * axes[2].z);
  float xx = dot(across, across) + 0.3, xy = dot(across, upward), yy = dot(upward, upward) + 0.3;

  // Its longest and shortest half, out to where it can't be seen any more.
  float middle = 0.5 * (xx + yy);
  float apart = length(vec2(0.5 * (xx - yy), xy));
  vec2 direction = xx > yy ? vec2(0.5 * (xx - yy) + apart, xy) : vec2(xy, 0.5 * (yy - xx) + apart);
  direction = apart > 1e-6 * middle ? normalize(direction) : vec2(1.0, 0.0);
  float reach = sqrt(2.0 * log(255.0 * alpha));
  float longest = min(reach * sqrt(middle + apart), 4096.0);
  float shortest = min(reach * sqrt(max(middle - apart, 0.05)), 4096.0);
  if (any(greaterThan(abs(in_picture) * splat_picture.xy, splat_picture.xy + 2.0 * longest))) return;

  vec3 colour = vec3(parts(form.z, ${colours.from.toFixed(1)}, ${colours.range.toFixed(1)}), rest.x);
  #if BANDS > 0
    colour += colour_from(normalize(centre - splat_camera), at);
  #endif
  if (has(splat_selected, splat)) colour = mix(colour, splat_highlight * (0.35 + dot(colour, vec3(0.3, 0.6, 0.1))), 0.8);
  uvec3 bits = uvec3(clamp(colour * 0.8, 0.0, 1.0) * vec3(2047.0, 2047.0, 1023.0) + 0.5);
  ellipse = uvec4(packSnorm2x16(in_picture / 3.0), packHalf2x16(direction * longest),
                       packHalf2x16(vec2(shortest, alpha)), bits.x | bits.y << 11 | bits.z << 22);
}
`;

// A vertex for each corner of a splat; the third coordinate tells which of the splats of an instance it
// is. `part` is what is drawn of the picture: a scale and a shift.
const corners = /* glsl */ `
in vec3 corner;
uniform usampler2D splat_ellipses, splat_order;
uniform float splat_count;
uniform vec4 splat_picture, splat_part;
out vec2 from_centre;      // 1 is the edge
flat out float fading;     // alpha is exp(-fading) of the middle's at the edge

uvec4 find_corner(int i) {
  gl_Position = vec4(0.0, 0.0, 2.0, 1.0);  // outside
  if (i >= int(splat_count)) return uvec4(0);
  uvec4 ellipse = texelFetch(splat_ellipses, ivec2(i % ${texture_width}, i / ${texture_width}), 0);
  if (ellipse.y == 0u) return ellipse;
  vec2 longest = unpackHalf2x16(ellipse.y);
  vec2 shortest = normalize(vec2(-longest.y, longest.x)) * unpackHalf2x16(ellipse.z).x;
  vec2 place = 3.0 * unpackSnorm2x16(ellipse.x) +
               2.0 * (corner.x * longest + corner.y * shortest) / splat_picture.xy;
  gl_Position = vec4(place * splat_part.xy + splat_part.zw, 0.0, 1.0);
  from_centre = corner.xy;
  fading = log(255.0 * unpackHalf2x16(ellipse.z).y);
  return ellipse;
}
`;

export const draw_vertex = (splats_at_once: number) => /* glsl */ `${start}${corners}
flat out vec4 colour;

void main(void) {
  uvec4 ellipse = find_corner(gl_InstanceID * ${splats_at_once} + int(corner.z));
  vec3 parts = vec3(ellipse.w & 2047u, ellipse.w >> 11 & 2047u, ellipse.w >> 22);
  colour = vec4(parts * 1.25 / vec3(2047.0, 2047.0, 1023.0), unpackHalf2x16(ellipse.z).y);
}
`;

export const draw_fragment = /* glsl */ `${start}
in vec2 from_centre;
flat in float fading;
flat in vec4 colour;
out vec4 result;

void main(void) {
  float distance = dot(from_centre, from_centre);
  if (distance > 1.0) discard;
  float alpha = min(colour.a * exp(-fading * distance), 0.99);
  result = vec4(colour.rgb * alpha, alpha);
}
`;

// Which splat one sees there: its number and 1. Faint ones are looked through.
export const point_vertex = (splats_at_once: number) => /* glsl */ `${start}${corners}
flat out uint splat;
flat out float opacity;

void main(void) {
  int i = gl_InstanceID * ${splats_at_once} + int(corner.z);
  opacity = unpackHalf2x16(find_corner(i).z).y;
  splat = texelFetch(splat_order, ivec2(i % ${texture_width}, i / ${texture_width}), 0).r + 1u;
}
`;

export const point_fragment = /* glsl */ `${start}
in vec2 from_centre;
flat in float fading;
flat in uint splat;
flat in float opacity;
out uint result;

void main(void) {
  if (opacity * exp(-fading * dot(from_centre, from_centre)) < 0.3) discard;
  result = splat;
}
`;
