// Writes SPZ, version 2: the one that every reader of the format opens. All values of a property lie
// together, and gzip packs the whole.
import { pieces_of } from '../model/read';
import { choose_axes } from './axes';
import { spatial_order } from './order';
import { counted, harmonic_unit, write_each, type Splats, type Tell, type Write } from './splats';

const fraction_bits = 12;
const farthest = (2 ** 23 - 1) / 2 ** fraction_bits;

// How a model that lies too far out comes into the format's range: `center` moves to the origin, then
// everything is made smaller by `scale`.
export interface Adjustment {
  center: [number, number, number];
  scale: number;
}

export function adjustment_for(places: Float32Array): Adjustment | null {
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < places.length; ++i) {
    const value = places[i]!;
    if (value < least[i % 3]!) least[i % 3] = value;
    if (value > most[i % 3]!) most[i % 3] = value;
  }
  if (Math.max(...most, ...least.map((value) => -value)) <= farthest) return null;
  const center = least.map((value, axis) => (value + most[axis]!) / 2) as Adjustment['center'];
  const reach = Math.max(...most.map((value, axis) => value - center[axis]!));
  return { center, scale: Math.min(1, farthest / reach) };
}

export async function write_spz(splats: Splats, write: Write, tell: Tell, adjustment?: Adjustment) {
  const { count, bands, rest, places, sizes, quats, colours, opacities, harmonics } = splats;
  const { center, scale } = adjustment ?? { center: [0, 0, 0], scale: 1 };
  const order = spatial_order(places);
  choose_axes(splats, keeps);

  await gzip(write, async (packed) => {
    const write = counted(packed, 16 + count * (19 + rest * 3), tell);
    const header = new DataView(new ArrayBuffer(16));
    header.setUint32(0, 0x5053474e, true);
    header.setUint32(4, 2, true);
    header.setUint32(8, count, true);
    header.setUint8(12, bands);
    header.setUint8(13, fraction_bits);
    await write(new Uint8Array(header.buffer));

    await write_each(order, 9, write, (splat, bytes, to) => {
      for (let axis = 0; axis < 3; ++axis) {
        const value = (places[splat * 3 + axis]! - center[axis]!) * scale;
        const fixed = Math.round(Math.min(farthest, Math.max(-farthest, value)) * 2 ** fraction_bits);
        bytes[to++] = fixed & 255;
        bytes[to++] = (fixed >> 8) & 255;
        bytes[to++] = (fixed >> 16) & 255;
      }
    });
    await write_each(order, 1, write, (splat, bytes, to) => {
      bytes[to] = opacities[splat]! * 255;
    });
    await write_each(order, 3, write, (splat, bytes, to) => {
      for (let i = 0; i < 3; ++i) bytes[to + i] = colours[splat * 3 + i]! * 38.25 + 127.5;
    });
    const shrink = Math.log(scale);
    await write_each(order, 3, write, (splat, bytes, to) => {
      for (let i = 0; i < 3; ++i) bytes[to + i] = (sizes[splat * 3 + i]! + shrink + 10) * 16;
    });
    await write_each(order, 3, write, (splat, bytes, to) => {
      const sign = quats[splat * 4]! < 0 ? -1 : 1;
      for (let i = 0; i < 3; ++i) bytes[to + i] = byte_of(quats[splat * 4 + 1 + i]! * sign);
    });
    // In fewer steps than a byte has, so that they pack well: 32 for the first band, 16 for the others.
    await write_each(order, rest * 3, write, (splat, bytes, to) => {
      const from = splat * rest * 3;
      for (let k = 0; k < rest; ++k) {
        const step = k < 3 ? 8 : 16;
        for (let channel = 0; channel < 3; ++channel) {
          const value = harmonics[from + channel * rest + k]! * (128 / harmonic_unit) + 128;
          bytes[to++] = Math.round(value / step) * step;
        }
      }
    });
  });
}

// The file has x, y and z only, in a byte each, for a turn whose w isn't negative. Readers compute w, which is
// far off where it is near 0.
const byte_of = (part: number) => Math.round(part * 127.5 + 127.5);

function keeps(w: number, x: number, y: number, z: number): number {
  const sign = w < 0 ? -1 : 1;
  const X = byte_of(x * sign) / 127.5 - 1;
  const Y = byte_of(y * sign) / 127.5 - 1;
  const Z = byte_of(z * sign) / 127.5 - 1;
  const rest = 1 - X * X - Y * Y - Z * Z;
  return rest > 0 ? Math.abs(w) * Math.sqrt(rest) + sign * (x * X + y * Y + z * Z) : 0;
}

async function gzip(write: Write, fill: (write: Write) => Promise<void>) {
  const packer = new CompressionStream('gzip');
  const plain = packer.writable.getWriter();
  const filling = fill((piece) => plain.write(piece.slice())).then(() => plain.close());
  // Whoever fails first ends the other: nothing is left waiting.
  const taking = (async () => {
    for await (const piece of pieces_of(new Response(packer.readable))) await write(piece);
  })();
  await Promise.all([filling, taking]);
}
