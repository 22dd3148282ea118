// What every encoder starts from: one copy of the model, property by property, at 146 bytes a splat
// (its PLY has 236 or more). What is written is made from it piece by piece.
import { read_splats, type SplatLayout } from '../model/read';

export type Pieces = AsyncIterable<Uint8Array>;

// The writer waits until the piece has been taken, and then uses its memory again.
export type Write = (piece: Uint8Array) => Promise<void>;

// Hears how much of the work is done, 0 to 1.
export type Tell = (share: number) => void;

export interface Splats {
  count: number;
  bands: SplatLayout['bands'];
  rest: number; // coefficients that each colour channel has beyond the first
  places: Float32Array; // x y z
  sizes: Float32Array; // three logarithms
  quats: Float32Array; // w x y z, of length 1
  colours: Float32Array; // the first coefficients
  opacities: Float32Array; // 0 to 1
  harmonics: Int16Array; // 1/4096 each; all of red, then of green, then of blue
}

export const harmonic_unit = 4096;

export async function gather_splats(model: Pieces): Promise<Splats> {
  let splats!: Splats;
  await read_splats(model, ({ count, stride, bands, at }) => {
    // Not `** 2`: WebKit takes that for a fraction, and all that is counted with it, at a tenth of the speed.
    const rest = (bands + 1) * (bands + 1) - 1;
    const [places, sizes, quats, colours, opacities] = [3, 3, 4, 3, 1].map(
      (values) => new Float32Array(count * values),
    ) as [Float32Array, Float32Array, Float32Array, Float32Array, Float32Array];
    const harmonics = new Int16Array(count * rest * 3);
    splats = { count, bands, rest, places, sizes, quats, colours, opacities, harmonics };

    const columns = (names: string) => Int32Array.from(names.split(' '), (name) => at[name]!);
    const place = columns('x y z');
    const size = columns('scale_0 scale_1 scale_2');
    const colour = columns('f_dc_0 f_dc_1 f_dc_2');
    const [w, x, y, z] = columns('rot_0 rot_1 rot_2 rot_3') as unknown as [number, number, number, number];
    const opacity = at.opacity!;
    const coefficients = Int32Array.from({ length: rest * 3 }, (_, i) => at[`f_rest_${i}`]!);

    return (block, first) => {
      for (let from = 0, i = first; from < block.length; from += stride, ++i) {
        for (let axis = 0; axis < 3; ++axis) {
          places[i * 3 + axis] = block[from + place[axis]!]!;
          sizes[i * 3 + axis] = within(block[from + size[axis]!]!, 40);
          colours[i * 3 + axis] = within(block[from + colour[axis]!]! || 0, 1000);
        }
        const [a, b, c, d] = [block[from + w]!, block[from + x]!, block[from + y]!, block[from + z]!];
        const length = Math.sqrt(a * a + b * b + c * c + d * d);
        const is_turned = length > 0 && length < Infinity;
        quats[i * 4] = is_turned ? a / length : 1;
        quats[i * 4 + 1] = is_turned ? b / length : 0;
        quats[i * 4 + 2] = is_turned ? c / length : 0;
        quats[i * 4 + 3] = is_turned ? d / length : 0;
        opacities[i] = 1 / (1 + Math.exp(-block[from + opacity]!));
        for (let k = 0, to = i * rest * 3; k < coefficients.length; ++k, ++to) {
          const value = Math.round(block[from + coefficients[k]!]! * harmonic_unit);
          harmonics[to] = value > 32767 ? 32767 : value < -32768 ? -32768 : value;
        }
      }
    };
  });
  return splats;
}

// A flat splat has a size whose logarithm is -Infinity; encoders find the mean of all. What isn't a number is
// as small as that, as the window shows it.
const within = (value: number, most: number) => (value > -most ? Math.min(value, most) : -most);

// Writes `width` values for each splat in the given order. `pack` puts those of one splat, which is the
// `nth` to be written, into `values`. Bytes round what they get and keep it within 0 and 255.
export async function write_each<Values extends Uint8ClampedArray | Uint32Array = Uint8ClampedArray>(
  order: Uint32Array,
  width: number,
  write: Write,
  pack: (splat: number, values: Values, to: number, nth: number) => void,
  Kind: new (length: number) => Values = Uint8ClampedArray as never,
) {
  const at_once = 16384;
  const values = new Kind(at_once * width);
  for (let first = 0; first < order.length; first += at_once) {
    const last = Math.min(order.length, first + at_once);
    for (let i = first; i < last; ++i) pack(order[i]!, values, (i - first) * width, i);
    await write(new Uint8Array(values.buffer, 0, (last - first) * width * values.BYTES_PER_ELEMENT));
  }
}

// Tells how much has been written, of `all` bytes.
export function counted(write: Write, all: number, tell: Tell): Write {
  let written = 0;
  return async (piece) => {
    await write(piece);
    tell(Math.min(1, (written += piece.length) / all));
  };
}
