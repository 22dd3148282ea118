// What kernels share with each other, and with layout.h.
const uint kThreads = 256;  // of a group
const uint kTile = 16;      // pixels of a tile, both ways
const float kLeastAlpha = 1.0 / 255;
const float kMostAlpha = 0.99;
const float kStructureShare = 0.2;  // of the loss
const float kDark = 1e-4;  // light that is left where nothing behind matters any more

struct Camera {  // camera.h
  int width, height;
  float fx, fy, cx, cy;
  float rotation[9];
  float translation[3];
  float position[3];
  float blur;
};
// What holds for all kernels of a step.
struct View {
  Camera camera;
  int degree;
  uint splats;
  uint stride;  // of the planes of a block of splats, in splats
  uint across, down;  // tiles
};

// Splats lie in planes of four numbers: plane p has the floats 4p to 4p + 3 of all splats of a
// block, so that neighbours read what lies side by side.
const uint kPlanes = 15;

struct Footprint {
  float x, y;  // centre, pixels
  // At dx, dy from the centre alpha is 2^(xx dx² + xy dx dy + yy dy² + peak).
  float xx, xy, yy, peak;
  uvec2 color;  // packed
};
// The tiles of a rectangle in which a splat can be seen. The bits of the mask are the tiles, row by
// row; where there are more than 32, it is the number of those that count.
struct Tiles {
  uint corner, size;  // x | y << 16
  uint mask;
  uint first;  // the place of the first one's sums; the others' follow
};
// The sums of a splat over the pixels of one tile, see PixelSums.
struct Sums {
  float d, dx, dy, dxx, dxy, dyy;
  uvec2 color;  // packed
};

// Neither infinite nor undefined. Drivers may leave out comparisons that tell.
bool is_number(float v) { return (floatBitsToUint(v) & 0x7fffffffu) < 0x7f800000u; }

// Three numbers with 12 binary digits each in the place of two.
uvec2 pack(vec3 v) {
  const uvec3 bits = (floatBitsToUint(v) + 0x400u) >> 11;
  return uvec2(bits.x << 11 | bits.z >> 10, bits.y << 11 | (bits.z & 0x3ffu));
}
vec3 unpack(uvec2 v) {
  const uint z = (v.x & 0x7ffu) << 10 | (v.y & 0x3ffu);
  return uintBitsToFloat(uvec3(v.x & ~0x7ffu, v.y & ~0x7ffu, z << 11));
}

// What is sorted: a key and what it belongs to. The first sort leaves out those with this key.
const uint kLeftOut = ~0u;
// How many there are of something whose number only the card knows, and how many groups take care
// of them. vkCmdDispatchIndirect reads its beginning.
const uint kItems = 2048;  // for each group
struct Size {
  uint groups, one, one_too;
  uint items;
};

bool is_wide(Tiles t) { return (t.size & 0xffffu) * (t.size >> 16) > 32; }
uint count(Tiles t) { return is_wide(t) ? t.mask : bitCount(t.mask); }

// Equals Reach in renderer.cpp: in which tiles of a row a wide splat can be seen, as the first one
// and their number. All kernels have to find the same, so no compiler may round in its own way.
uvec2 tiles_in_row(Footprint f, Tiles t, uint row) {
  precise const float flatness = max(1 - f.xy * f.xy / (4 * f.xx * f.yy), 1e-6);
  precise const float fall = (f.peak - log2(kLeastAlpha)) * (1 + 4e-6 / flatness) + 0.01;
  precise const float square = -fall / f.xx;
  precise const float narrowing = f.yy / f.xx * flatness;
  precise const float lean = -f.xy / (2 * f.xx);
  precise const float end_at = -f.xy / (2 * f.yy) * sqrt(square / flatness);
  precise const float low = float(((t.corner >> 16) + row) * kTile) + 0.5 - f.y;
  precise const float high = low + float(kTile - 1);
  precise const float a = clamp(-end_at, low, high), b = clamp(end_at, low, high);
  precise const float begin = f.x + lean * a - sqrt(max(square - narrowing * a * a, 0)) - 0.5;
  precise const float end = f.x + lean * b + sqrt(max(square - narrowing * b * b, 0)) - 0.5;
  const float left = float(t.corner & 0xffffu), right = left + float(t.size & 0xffffu);
  const float first = clamp(floor(begin / kTile), left, right);
  return uvec2(first, clamp(floor(end / kTile) + 1, first, right) - first);
}

// Which tile comes at a place among those of a splat.
uvec2 tile_at(Footprint f, Tiles t, uint place) {
  const uvec2 corner = uvec2(t.corner & 0xffffu, t.corner >> 16);
  if (is_wide(t)) {
    for (uint row = 0; row < t.size >> 16; ++row) {
      const uvec2 tiles = tiles_in_row(f, t, row);
      if (place < tiles.y) return uvec2(tiles.x + place, corner.y + row);
      place -= tiles.y;
    }
  }
  for (; place > 0; --place) t.mask &= t.mask - 1;
  const uint at = findLSB(t.mask), width = t.size & 0xffffu;
  return corner + uvec2(at % width, at / width);
}
// The place of a tile's sums.
uint place_of(Footprint f, Tiles t, uvec2 tile) {
  const uint x = tile.x - (t.corner & 0xffffu), y = tile.y - (t.corner >> 16);
  if (!is_wide(t)) return t.first + bitCount(t.mask & ((1u << (y * (t.size & 0xffffu) + x)) - 1));
  uint before = t.first;
  for (uint row = 0; row < y; ++row) before += tiles_in_row(f, t, row).y;
  return before + tile.x - tiles_in_row(f, t, y).x;
}
