// A splat looks the same when its axes change places and its sizes go with them. There are 24 such turns, and
// after some of them a format's few bits come much closer to how it lies.
import type { Splats } from './splats';

type Quat = [number, number, number, number]; // w x y z

interface Turn {
  quat: Quat;
  from: [number, number, number]; // whose size each axis gets
}

const times = ([a, b, c, d]: Quat, [w, x, y, z]: Quat): Quat => [
  a * w - b * x - c * y - d * z,
  a * x + b * w + c * z - d * y,
  a * y - b * z + c * w + d * x,
  a * z + b * y - c * x + d * w,
];

const turns: Turn[] = [{ quat: [1, 0, 0, 0], from: [0, 1, 2] }];
const quarters: Turn[] = [
  { quat: [Math.SQRT1_2, Math.SQRT1_2, 0, 0], from: [0, 2, 1] },
  { quat: [Math.SQRT1_2, 0, Math.SQRT1_2, 0], from: [2, 1, 0] },
];
for (const { quat, from } of turns) {
  for (const quarter of quarters) {
    const next = times(quat, quarter.quat);
    const is_known = turns.some((turn) => Math.abs(turn.quat.reduce((sum, part, i) => sum + part * next[i]!, 0)) > 0.99);
    if (!is_known) turns.push({ quat: next, from: quarter.from.map((axis) => from[axis]!) as Turn['from'] });
  }
}

// Turns each splat so that it is kept best. `kept` gives the cosine of half the angle by which the format
// misses a rotation.
export function choose_axes({ count, quats, sizes }: Splats, kept: (w: number, x: number, y: number, z: number) => number) {
  const parts = Float64Array.from(turns.flatMap(({ quat }) => quat));
  const own = new Float32Array(3);
  for (let i = 0; i < count; ++i) {
    const a = quats[4 * i]!;
    const b = quats[4 * i + 1]!;
    const c = quats[4 * i + 2]!;
    const d = quats[4 * i + 3]!;
    let best = 0;
    let most = -1;
    for (let at = 0; at < parts.length; at += 4) {
      const w = parts[at]!;
      const x = parts[at + 1]!;
      const y = parts[at + 2]!;
      const z = parts[at + 3]!;
      const good = kept(a * w - b * x - c * y - d * z, a * x + b * w + c * z - d * y, a * y - b * z + c * w + d * x, a * z + b * y - c * x + d * w);
      if (good <= most) continue;
      best = at / 4;
      most = good;
    }
    const { quat, from } = turns[best]!;
    quats.set(times([a, b, c, d], quat), 4 * i);
    own.set(sizes.subarray(3 * i, 3 * i + 3));
    for (let axis = 0; axis < 3; ++axis) sizes[3 * i + axis] = own[from[axis]!]!;
  }
}
