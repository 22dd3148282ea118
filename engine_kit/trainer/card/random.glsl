// Equals random.h.

uvec4 scatter(uvec4 v) {
  v = (v ^ v >> 16) * 0x85ebca6bu;
  v = (v ^ v >> 13) * 0xc2b2ae35u;
  return v ^ v >> 16;
}

vec3 random_normals(uint seed) {
  const uvec4 random = scatter(4 * seed + uvec4(0, 1, 2, 3));
  const vec4 part = (vec4(random >> 8) + 0.5) / 16777216;
  const vec2 length = sqrt(-2 * log(part.xy)), turn = 6.2831853 * part.zw;
  return vec3(length * cos(turn), length.x * sin(turn.x));
}
