// Splats that the user points at in the picture, with a round brush or a rectangle. All of them count,
// also those behind others: what is deleted must not leave its back standing.
import type { Mat4 } from 'playcanvas';
import { either, has_bit, no_bits, without, type Bits } from './bits';

export type Shape =
  | { kind: 'brush'; from: [number, number]; to: [number, number]; radius: number } // a stroke
  | { kind: 'rectangle'; from: [number, number]; to: [number, number] };

export type Adding = 'instead' | 'add' | 'remove';

// Places are pixels from the upper left corner of a picture of this size. `to_picture` leads from the
// model's file to the picture's cube.
export function splats_in(shape: Shape, centres: Float32Array, kept: Bits, to_picture: Mat4, width: number, height: number): Bits {
  const m = to_picture.data;
  const found = no_bits(centres.length / 3);
  const is_in = shape.kind === 'brush' ? near_line(shape) : in_rectangle(shape);
  for (let i = 0; 3 * i < centres.length; ++i) {
    if (!has_bit(kept, i)) continue;
    const [x, y, z] = [centres[3 * i]!, centres[3 * i + 1]!, centres[3 * i + 2]!];
    const w = m[3]! * x + m[7]! * y + m[11]! * z + m[15]!;
    if (!(w > 0)) continue;
    const right = (0.5 + (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) / w / 2) * width;
    const down = (0.5 - (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) / w / 2) * height;
    if (is_in(right, down)) found[i >> 3]! |= 1 << (i & 7);
  }
  return found;
}

function in_rectangle({ from, to }: { from: [number, number]; to: [number, number] }) {
  const [left, right] = [Math.min(from[0], to[0]), Math.max(from[0], to[0])];
  const [top, bottom] = [Math.min(from[1], to[1]), Math.max(from[1], to[1])];
  return (x: number, y: number) => x >= left && x <= right && y >= top && y <= bottom;
}

function near_line({ from, to, radius }: { from: [number, number]; to: [number, number]; radius: number }) {
  const [x0, y0] = from;
  const [along_x, along_y] = [to[0] - x0, to[1] - y0];
  const length = along_x * along_x + along_y * along_y;
  return (x: number, y: number) => {
    const part = length > 0 ? Math.min(1, Math.max(0, ((x - x0) * along_x + (y - y0) * along_y) / length)) : 0;
    const [dx, dy] = [x - x0 - part * along_x, y - y0 - part * along_y];
    return dx * dx + dy * dy <= radius * radius;
  };
}

export function with_found(selected: Bits, found: Bits, adding: Adding): Bits {
  if (adding === 'instead') return found;
  return adding === 'add' ? either(selected, found) : without(selected, found);
}

export function inverted(selected: Bits, kept: Bits): Bits {
  return without(kept, selected);
}
