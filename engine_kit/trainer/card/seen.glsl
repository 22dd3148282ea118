// What draw.comp and measure.comp share: how the threads of a group see a splat in their tile.
const uint kAcross = 4, kStrips = kTile / kAcross;  // pixels of a thread, threads of a row
const uint kHelpers = kTile * kStrips;
const vec4 kPlaces = vec4(0, 1, 2, 3);

struct Seen {
  float x, y;  // centre, from the tile's corner
  float xx, xy, yy, peak;
  float red, green, blue;
  int top, bottom;  // rows
  uint place;       // of its sums
};
Seen look_at(uint place, Footprint f, uvec2 tile) {
  const vec3 color = unpack(f.color);
  const float x = f.x - float(tile.x * kTile), y = f.y - float(tile.y * kTile);
  // How far up and down alpha can be seen; a little more where rounding leaves that open.
  const float fall = f.xy * f.xy / (4 * f.xx) - f.yy + 4e-7 * f.yy;
  const float reach = sqrt((f.peak - log2(kLeastAlpha)) / max(fall, 1e-20));
  const int top = int(clamp(ceil(y - reach - 0.5), 0, kTile));
  const int bottom = int(clamp(floor(y + reach - 0.5), -1, kTile - 1));
  return Seen(x, y, f.xx, f.xy, f.yy, f.peak, color.r, color.g, color.b, top, bottom, place);
}

// In four pixels of a row, the first of which lies there from the splat's centre.
vec4 alpha_at(Seen s, float dx, float dy) {
  const float a = s.xx * dx, b = s.xy * dy, linear = 2 * a + b;
  const float constant = dx * (a + b) + (s.yy * dy * dy + s.peak);
  return exp2(constant + kPlaces * (linear + kPlaces * s.xx));
}
// Nothing where it is too faint, or where no light is left.
vec4 visible(vec4 alpha, vec4 light) {
  for (uint n = 0; n < kAcross; ++n) {
    if (alpha[n] < kLeastAlpha || light[n] <= kDark) alpha[n] = 0;
  }
  return alpha;
}
