// Adds up a splat's sums over all of its tiles, always in the same order. For groups of kThreads,
// after sums.glsl.
struct Total {
  float d, dx, dy, dxx, dxy, dyy;
  float red, green, blue;  // a vec3 would leave gaps, and some cards have no more than 16 KB here
};
void add(inout Total total, Total t) {
  total.d += t.d, total.dx += t.dx, total.dy += t.dy;
  total.dxx += t.dxx, total.dxy += t.dxy, total.dyy += t.dyy;
  total.red += t.red, total.green += t.green, total.blue += t.blue;
}
void add(inout Total total, Sums s) {
  const vec3 color = unpack(s.color);
  add(total, Total(s.d, s.dx, s.dy, s.dxx, s.dxy, s.dyy, color.r, color.g, color.b));
}

// Every so many-th four of them.
Total add_up(Tiles tiles, uint begin, uint step) {
  Total total = Total(0, 0, 0, 0, 0, 0, 0, 0, 0);
  const uint first = tiles.first, end = first + count(tiles);
  for (uint i = first / 4 + begin; 4 * i < end; i += step) {
    if (4 * i >= first) add(total, sums0[i]);
    if (4 * i + 1 >= first && 4 * i + 1 < end) add(total, sums1[i]);
    if (4 * i + 2 >= first && 4 * i + 2 < end) add(total, sums2[i]);
    if (4 * i + 3 >= first && 4 * i + 3 < end) add(total, sums3[i]);
  }
  return total;
}

// The whole group takes care of splats in so many tiles, or everybody would wait for one thread.
const uint kWide = 256;
shared uint wide_count;
shared Tiles wide[kThreads];
shared uint owners[kThreads];
shared Total parts[kThreads];

// All threads of the group call it, each for a splat of its own.
Total add_up(Tiles tiles) {
  const uint me = gl_LocalInvocationID.x;
  if (me == 0) wide_count = 0;
  barrier();
  const bool is_wide = count(tiles) > kWide;
  if (is_wide) {
    const uint i = atomicAdd(wide_count, 1);
    wide[i] = tiles;
    owners[i] = me;
  }
  barrier();
  Total total;
  if (!is_wide) total = add_up(tiles, 0, 1);
  for (uint i = 0; i < wide_count; ++i) {
    parts[me] = add_up(wide[i], me, kThreads);
    for (uint step = kThreads / 2; step > 0; step /= 2) {
      barrier();
      if (me < step) add(parts[me], parts[me + step]);
    }
    barrier();
    if (owners[i] == me) total = parts[0];
    barrier();
  }
  return total;
}
