// Writes compressed PLY: groups of 256 neighbours, each with the bounds of its values, and four packed
// numbers for each splat that say where it lies within them.
import { spatial_order } from './order';
import { counted, harmonic_unit, write_each, type Splats, type Tell, type Write } from './splats';

const group = 256;
const bounds = ['', 'scale_'].flatMap((kind) =>
  ['min', 'max'].flatMap((end) => ['x', 'y', 'z'].map((axis) => `${end}_${kind}${axis}`)),
);
const colour_bounds = ['min_r', 'min_g', 'min_b', 'max_r', 'max_g', 'max_b'];
const packed = ['packed_position', 'packed_rotation', 'packed_scale', 'packed_color'];

export async function write_compressed_ply(splats: Splats, out: Write, tell: Tell) {
  const { count, rest, places, sizes, quats, colours, opacities, harmonics } = splats;
  const write = counted(out, count * (16 + rest * 3), tell);
  const order = spatial_order(places);
  const groups = Math.ceil(count / group);

  const properties = (type: string, names: string[]) => names.map((name) => `property ${type} ${name}`);
  const rest_names = Array.from({ length: rest * 3 }, (_, i) => `f_rest_${i}`);
  const header = [
    'ply',
    'format binary_little_endian 1.0',
    `element chunk ${groups}`,
    ...properties('float', [...bounds, ...colour_bounds]),
    `element vertex ${count}`,
    ...properties('uint', packed),
    ...(rest ? [`element sh ${count}`, ...properties('uchar', rest_names)] : []),
    'end_header\n',
  ];
  await write(new TextEncoder().encode(header.join('\n')));

  const limits = new Float32Array(groups * 18);
  for (let i = 0; i < groups; ++i) {
    const members = order.subarray(i * group, (i + 1) * group);
    find_limits(places, members, limits, i * 18);
    find_limits(sizes, members, limits, i * 18 + 6);
    find_limits(colours, members, limits, i * 18 + 12);
  }
  const shown = limits.map((value, i) => (i % 18 < 12 ? value : value * 0.28209479177387814 + 0.5));
  await write(new Uint8Array(shown.buffer));

  const pack_vertex = (splat: number, words: Uint32Array, to: number, nth: number) => {
    const at = Math.floor(nth / group) * 18;
    const share = (values: Float32Array, axis: number, from: number, steps: number) => {
      const [least, most] = [limits[from + axis]!, limits[from + axis + 3]!];
      const part = (values[splat * 3 + axis]! - least) / (most - least);
      return part > 0 ? Math.round(Math.min(part, 1) * steps) : 0;
    };
    const triple = (values: Float32Array, from: number) =>
      (share(values, 0, from, 2047) << 21) | (share(values, 1, from, 1023) << 11) | share(values, 2, from, 2047);
    words[to] = triple(places, at);
    words[to + 1] = pack_quat(quats, splat * 4);
    words[to + 2] = triple(sizes, at + 6);
    const [r, g, b] = [0, 1, 2].map((channel) => share(colours, channel, at + 12, 255)) as [number, number, number];
    words[to + 3] = (r << 24) | (g << 16) | (b << 8) | Math.round(opacities[splat]! * 255);
  };
  await write_each(order, 4, write, pack_vertex, Uint32Array);

  await write_each(order, rest * 3, write, (splat, bytes, to) => {
    const from = splat * rest * 3;
    for (let k = 0; k < rest * 3; ++k) bytes[to + k] = harmonics[from + k]! * (32 / harmonic_unit) + 127.5;
  });
}

function find_limits(values: Float32Array, members: Uint32Array, limits: Float32Array, to: number) {
  for (let axis = 0; axis < 3; ++axis) {
    let least = Infinity;
    let most = -Infinity;
    for (const splat of members) {
      const value = values[splat * 3 + axis]!;
      if (value < least) least = value;
      if (value > most) most = value;
    }
    limits[to + axis] = least;
    limits[to + axis + 3] = most;
  }
}

// The number of the largest part in two bits, and the three others in ten each.
function pack_quat(quats: Float32Array, from: number) {
  let largest = 0;
  for (let i = 1; i < 4; ++i)
    if (Math.abs(quats[from + i]!) > Math.abs(quats[from + largest]!)) largest = i;
  const factor = (quats[from + largest]! < 0 ? -1 : 1) * Math.SQRT1_2;
  let word = largest;
  for (let i = 0; i < 4; ++i)
    if (i !== largest) word = (word << 10) | Math.round((quats[from + i]! * factor + 0.5) * 1023);
  return word;
}
