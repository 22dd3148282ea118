// Splats as the graphics card gets them: in textures of whole numbers, 32 bytes for each, and up to 48
// more for how its colour changes with the direction. A model's file has 56 to 236.
//
//   place     x, y, z as floats; x and y of the rotation
//   form      logarithms of the three sizes, z of the rotation; colour and opacity
//   angles_N  a byte for each coefficient of the spherical harmonics, as part of the largest, which
//             stands in the last two bytes
import type { SplatLayout, TakeBlock } from './read';

export const texture_width = 2048;

// Where the numbers of 16 bits begin and how far they reach.
export const sizes = { from: -24, range: 48 };
export const colours = { from: -4, range: 8 };

export interface PackedSplats {
  count: number;
  bands: number; // of the textures for angles
  centres: Float32Array<ArrayBuffer>; // x, y, z of each splat, in the file's coordinates
  place: Uint32Array<ArrayBuffer>;
  form: Uint32Array<ArrayBuffer>;
  angles: Uint32Array<ArrayBuffer>[];
}

export function pack_splats(
  layout: SplatLayout,
  with_angles: boolean,
): { packed: PackedSplats; take: TakeBlock } {
  const { count, stride, at } = layout;
  const bands = with_angles ? layout.bands : 0;
  const texture = () => new Uint32Array(4 * texture_width * Math.ceil(count / texture_width));
  const packed: PackedSplats = {
    count,
    bands,
    centres: new Float32Array(3 * count),
    place: texture(),
    form: texture(),
    angles: Array.from({ length: bands }, texture),
  };

  const { centres, place, form } = packed;
  const place_floats = new Float32Array(place.buffer);
  const [x, y, z] = [at.x!, at.y!, at.z!];
  const [size, colour, turn, opacity] = [at.scale_0!, at.f_dc_0!, at.rot_0!, at.opacity!];
  const [size_1, size_2, colour_1, colour_2] = [at.scale_1!, at.scale_2!, at.f_dc_1!, at.f_dc_2!];
  const [turn_1, turn_2, turn_3] = [at.rot_1!, at.rot_2!, at.rot_3!];

  const take: TakeBlock = (block, first) => {
    for (let from = 0, i = first; from < block.length; from += stride, ++i) {
      const to = 4 * i;
      centres[3 * i] = place_floats[to] = block[from + x]!;
      centres[3 * i + 1] = place_floats[to + 1] = block[from + y]!;
      centres[3 * i + 2] = place_floats[to + 2] = block[from + z]!;

      let [qw, qx, qy, qz] = [block[from + turn]!, block[from + turn_1]!, block[from + turn_2]!, block[from + turn_3]!];
      const length = Math.sqrt(qw * qw + qx * qx + qy * qy + qz * qz);
      const scale = (qw < 0 ? -32767 : 32767) / length;
      place[to + 3] = signed(qx * scale) | (signed(qy * scale) << 16);

      form[to] = part(block[from + size]!, sizes) | (part(block[from + size_1]!, sizes) << 16);
      form[to + 1] = part(block[from + size_2]!, sizes) | (signed(qz * scale) << 16);
      const dc = 0.28209479177387814;
      const red = part(0.5 + dc * block[from + colour]!, colours);
      const green = part(0.5 + dc * block[from + colour_1]!, colours);
      const blue = part(0.5 + dc * block[from + colour_2]!, colours);
      form[to + 2] = red | (green << 16);
      form[to + 3] = blue | ((65535 / (1 + Math.exp(-block[from + opacity]!)) + 0.5) << 16);
    }
    if (bands > 0) pack_angles(packed, layout, block, first);
  };
  return { packed, take };
}

function part(value: number, { from, range }: { from: number; range: number }) {
  const scaled = ((value - from) / range) * 65535 + 0.5;
  return scaled > 0 ? (scaled < 65535 ? scaled | 0 : 65535) : 0;
}

const signed = (value: number) => Math.round(value) & 65535;

const largest = new Float32Array(1);
const largest_bits = new Uint32Array(largest.buffer);

function pack_angles({ angles, bands }: PackedSplats, { stride, at }: SplatLayout, block: Float32Array, first: number) {
  const coefficients = [0, 3, 8, 15][bands]!;
  const places: number[] = []; // of red, green and blue of each coefficient, one after the other
  const channel = [0, 3, 8, 15].find((size) => !(`f_rest_${3 * size}` in at))!;
  for (let k = 0; k < coefficients; ++k)
    for (let c = 0; c < 3; ++c) places.push(at[`f_rest_${c * channel + k}`]!);
  const bytes = angles.map((texture) => new Int8Array(texture.buffer));
  const last = angles[bands - 1]!;

  for (let from = 0, i = first; from < block.length; from += stride, ++i) {
    let most = 0;
    for (let k = 0; k < places.length; ++k) {
      const size = Math.abs(block[from + places[k]!]!);
      if (size > most) most = size;
    }
    if (most === 0) continue;
    // Cut to its upper 16 bits, and made larger so that all parts fit.
    largest[0] = most * 1.0079;
    largest_bits[0]! &= 0xffff0000;
    const scale = 127 / largest[0]!;
    for (let k = 0; k < places.length; ++k)
      bytes[k >> 4]![16 * i + (k & 15)] = Math.round(block[from + places[k]!]! * scale);
    last[4 * i + 3] = (last[4 * i + 3]! & 0xffff) | largest_bits[0]!;
  }
}
