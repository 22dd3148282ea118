// Puts the splats that are to be seen in the order in which they are drawn: the farthest first.
import type { Bits } from './bits';

export type OrderQuestion =
  | { centres: Float32Array<ArrayBuffer> }
  | { kept: Bits }
  // Depth is along[0] x + along[1] y + along[2] z + along[3], in the file's coordinates. Only each
  // `step`th splat is asked for. The order is written into `order`, which comes back.
  | { along: [number, number, number, number]; step: number; order: Uint32Array<ArrayBuffer> };

export interface Order {
  order: Uint32Array<ArrayBuffer>;
  count: number;
  step: number;
}

let centres = new Float32Array(0);
let kept: Bits = new Uint8Array();
let keys = new Int32Array();
let depths = new Float32Array();

// A float's bits, read as a number, grow with it. Their upper ones tell depths apart to one part in
// 4096, near and far.
const key_shift = 11;
const nearest = new Int32Array(new Float32Array([1e-4]).buffer)[0]! >> key_shift;
const farthest = new Int32Array(new Float32Array([1e7]).buffer)[0]! >> key_shift;
const ends = new Uint32Array(farthest - nearest + 2);

function sort([ax, ay, az, aw]: [number, number, number, number], step: number, order: Uint32Array) {
  ends.fill(0);
  const total = centres.length / 3;
  for (let i = 0; i < total; i += step) {
    depths[i] = ax * centres[3 * i]! + ay * centres[3 * i + 1]! + az * centres[3 * i + 2]! + aw;
  }
  for (let i = 0; i < total; i += step) {
    const key = (keys[i]! >> key_shift) - nearest;
    const seen = key > 0 && key <= farthest - nearest && (kept[i >> 3]! >> (i & 7)) & 1;
    keys[i] = seen ? farthest - nearest - key : -1;
    if (seen) ++ends[farthest - nearest - key + 1]!;
  }
  for (let key = 1; key < ends.length; ++key) ends[key]! += ends[key - 1]!;
  for (let i = 0; i < total; i += step) {
    const key = keys[i]!;
    if (key >= 0) order[ends[key]!++] = i;
  }
  return ends[ends.length - 2]!;
}

addEventListener('message', ({ data }: MessageEvent<OrderQuestion>) => {
  if ('centres' in data) {
    centres = data.centres;
    depths = new Float32Array(centres.length / 3);
    keys = new Int32Array(depths.buffer);
  } else if ('kept' in data) {
    kept = data.kept;
  } else {
    const { order, step } = data;
    const answer: Order = { order, count: sort(data.along, step, order), step };
    postMessage(answer, { transfer: [order.buffer] });
  }
});
