// What kernels share with each other, and with layout.h.
const uint kThreads = 256;  // of a group
const uint kTile = 16;      // pixels of a tile, both ways
const float kLeastAlpha = 1.0 / 255;
const float kMostAlpha = 0.99;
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
// The tiles in which a splat can be seen. The bits of the mask are those of a rectangle, row by
// row; a larger one than 32 is taken as a whole.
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

// How many tiles a splat touches, which one comes at a place among them, counted from 0 in its
// rectangle, and the place of a tile's sums.
uint count(Tiles t) {
  const uint area = (t.size & 0xffffu) * (t.size >> 16);
  return area > 32 ? area : bitCount(t.mask);
}
uint tile_at(Tiles t, uint place) {
  if ((t.size & 0xffffu) * (t.size >> 16) > 32) return place;
  for (; place > 0; --place) t.mask &= t.mask - 1;
  return findLSB(t.mask);
}
uint place_of(Tiles t, uvec2 tile) {
  const uint x = tile.x - (t.corner & 0xffffu), y = tile.y - (t.corner >> 16);
  const uint width = t.size & 0xffffu, at = y * width + x;
  return t.first + (width * (t.size >> 16) > 32 ? at : bitCount(t.mask & ((1u << at) - 1)));
}
