// Writes SPZ, version 3, with y up and z towards the viewer, as the format has it. Readers differ, and this is
// what most of them show upright:
// - Version 2 stays black in SuperSplat's viewer and PlayCanvas, and Spark before 2.4 and spz-loader don't open
//   version 4. Only older programs (gaussian-splats-3d, spz-js) don't know version 3.
// - With y down, as a PLY has it, a model stands on its head in SuperSplat's viewer, PlayCanvas, Spark and
//   whatever uses the format's own library. Babylon and splat-transform 3 expect that form.
// All values of a property lie together, and gzip packs the whole.
import { pieces_of } from '../model/read';
import { spatial_order } from './order';
import { mark, mark_at } from './spz_axes';
import { counted, harmonic_unit, write_each, type Splats, type Tell, type Write } from './splats';

const fraction_bits = 12;
// A half turn about x: what it does to the axes, and to what each harmonic adds.
const turned = [1, -1, -1] as const;
const turned_harmonics = [-1, -1, 1, -1, 1, 1, -1, 1, -1, 1, -1, -1, 1, -1, 1] as const;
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

  await gzip(write, async (packed) => {
    const write = counted(packed, 16 + count * (20 + rest * 3), tell);
    const header = new DataView(new ArrayBuffer(16));
    header.setUint32(0, 0x5053474e, true);
    header.setUint32(4, 3, true);
    header.setUint32(8, count, true);
    header.setUint8(12, bands);
    header.setUint8(13, fraction_bits);
    await write(new Uint8Array(header.buffer));

    await write_each(order, 9, write, (splat, bytes, to) => {
      for (let axis = 0; axis < 3; ++axis) {
        const value = (places[splat * 3 + axis]! - center[axis]!) * scale * turned[axis]!;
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
    await write_each(order, 1, write, (splat, values, to) => {
      const [w, x, y, z] = [quats[splat * 4]!, quats[splat * 4 + 1]!, quats[splat * 4 + 2]!, quats[splat * 4 + 3]!];
      values[to] = pack_turn([x, y * turned[1], z * turned[2], w]);
    }, Uint32Array);
    // In fewer steps than a byte has, so that they pack well: 32 for the first band, 16 for the others.
    await write_each(order, rest * 3, write, (splat, bytes, to) => {
      const from = splat * rest * 3;
      for (let k = 0; k < rest; ++k) {
        const step = k < 3 ? 8 : 16;
        for (let channel = 0; channel < 3; ++channel) {
          const value = harmonics[from + channel * rest + k]! * turned_harmonics[k]! * (128 / harmonic_unit) + 128;
          bytes[to++] = Math.round(value / step) * step;
        }
      }
    });
  });
}

// Which part of x, y, z and w is the largest, in two bits, and of each of the others its sign and nine bits.
// Readers compute the largest, which is never negative.
function pack_turn(parts: readonly [number, number, number, number]): number {
  let largest = 0;
  for (let i = 1; i < 4; ++i) if (Math.abs(parts[i]!) > Math.abs(parts[largest]!)) largest = i;
  let packed = largest;
  for (let i = 0; i < 4; ++i) {
    if (i === largest) continue;
    const size = Math.min(511, Math.round(Math.abs(parts[i]!) * Math.SQRT2 * 511));
    const differs = parts[i]! < 0 !== parts[largest]! < 0;
    packed = (packed << 10) | (differs ? 512 : 0) | size;
  }
  return packed;
}

async function gzip(write: Write, fill: (write: Write) => Promise<void>) {
  const packer = new CompressionStream('gzip');
  const plain = packer.writable.getWriter();
  const filling = fill((piece) => plain.write(piece.slice())).then(() => plain.close());
  // Whoever fails first ends the other: nothing is left waiting.
  const taking = (async () => {
    let is_first = true;
    for await (const piece of pieces_of(new Response(packer.readable))) {
      if (is_first) new DataView(piece.buffer, piece.byteOffset).setUint32(mark_at, mark, true);
      is_first = false;
      await write(piece);
    }
  })();
  await Promise.all([filling, taking]);
}
