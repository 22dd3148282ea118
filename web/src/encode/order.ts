// The order in which neighbours in space follow each other (a Morton curve). Formats that store splats
// in groups or in pictures become smaller and more exact by it.
//
// `places` holds x, y and z of each splat; the result is the splats' numbers in that order. Sixteen
// bits an axis, because a few stray splats far away often make a model's box a thousand times larger.
export function spatial_order(places: Float32Array): Uint32Array {
  const count = places.length / 3;
  const high = new Uint32Array(count);
  const low = new Uint32Array(count);
  for (let axis = 0; axis < 3; ++axis) {
    let least = Infinity;
    let most = -Infinity;
    for (let at = axis; at < places.length; at += 3) {
      const value = places[at]!;
      if (value < least && value > -Infinity) least = value;
      if (value > most && value < Infinity) most = value;
    }
    const factor = most > least ? 65535 / (most - least) : 0;
    for (let i = 0; i < count; ++i) {
      const value = Math.min(65535, Math.max(0, (places[i * 3 + axis]! - least) * factor)) | 0;
      high[i]! |= spread(value >> 8) << axis;
      low[i]! |= spread(value & 255) << axis;
    }
  }

  let order = new Uint32Array(count).map((_, i) => i);
  let next = new Uint32Array(count);
  for (const [codes, shift] of [[low, 0], [low, 12], [high, 0], [high, 12]] as const) {
    const starts = new Uint32Array(4097);
    for (let i = 0; i < count; ++i) ++starts[((codes[i]! >> shift) & 4095) + 1]!;
    for (let i = 0; i < 4096; ++i) starts[i + 1]! += starts[i]!;
    for (let i = 0; i < count; ++i) {
      const splat = order[i]!;
      next[starts[(codes[splat]! >> shift) & 4095]!++] = splat;
    }
    [order, next] = [next, order];
  }
  return order;
}

// Eight bits, each followed by two zeros.
function spread(bits: number) {
  bits = (bits | (bits << 8)) & 0x00f00f;
  bits = (bits | (bits << 4)) & 0x0c30c3;
  return (bits | (bits << 2)) & 0x249249;
}
