// A splat model for tests, trials and pictures: a pavilion in a garden, as large as asked for, always
// the same. Surfaces, sizes and harmonics are spread like those of a trained model, since how well a
// model compresses depends on that.

const rests = [0, 9, 24, 45] as const;

export interface GardenOptions {
  bands?: 0 | 1 | 2 | 3;
  scale?: number; // of the whole model
  centre?: [number, number, number];
}

export function splat_properties(bands: 0 | 1 | 2 | 3): string[] {
  const rest = Array.from({ length: rests[bands] }, (_, i) => `f_rest_${i}`);
  return 'x y z f_dc_0 f_dc_1 f_dc_2'
    .split(' ')
    .concat(rest, 'opacity scale_0 scale_1 scale_2 rot_0 rot_1 rot_2 rot_3'.split(' '));
}

export function* garden(count: number, options: GardenOptions = {}): Generator<Uint8Array> {
  const { bands = 3, scale = 1, centre = [0, 0, 0] } = options;
  const properties = splat_properties(bands);
  const lines = properties.map((name) => `property float ${name}\n`).join('');
  const format = 'ply\nformat binary_little_endian 1.0\n';
  yield new TextEncoder().encode(`${format}element vertex ${count}\n${lines}end_header\n`);

  const random = seeded(7);
  const per_block = 4096;
  for (let first = 0; first < count; first += per_block) {
    const splats = Math.min(per_block, count - first);
    const block = new Float32Array(splats * properties.length);
    for (let i = 0; i < splats; ++i) {
      const splat = block.subarray(i * properties.length, (i + 1) * properties.length);
      grow(splat, rests[bands], count, random);
      for (let axis = 0; axis < 3; ++axis) splat[axis] = splat[axis]! * scale + centre[axis]!;
      for (let axis = 0; axis < 3; ++axis) splat[splat.length - 7 + axis]! += Math.log(scale);
    }
    yield new Uint8Array(block.buffer);
  }
}

type Random = () => number;

function seeded(state: number): Random {
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

const normal = (random: Random) =>
  Math.sqrt(-2 * Math.log(1 - random())) * Math.cos(2 * Math.PI * random());

// Up is towards negative y, as in all models that come from photos.
function grow(splat: Float32Array, rest: number, count: number, random: Random) {
  const [place, facing, colour, gloss] = surface(random);
  const light = 0.75 + 0.25 * Math.max(0, -facing[1]! * 0.8 + facing[0]! * 0.6);
  splat.set(place);
  for (let channel = 0; channel < 3; ++channel) {
    const value = colour[channel]! * light + 0.02 * normal(random);
    splat[3 + channel] = (value - 0.5) / 0.28209479;
    for (let k = 0; k < rest / 3; ++k) {
      const band = Math.floor(Math.sqrt(k + 1));
      const towards = facing[k % 3]! * (k % 2 ? 1 : -1);
      splat[6 + (channel * rest) / 3 + k] = (gloss * towards + 0.03 * normal(random)) / band ** 1.5;
    }
  }
  const size = Math.log(2.2 / Math.sqrt(count)) + 0.35 * normal(random);
  const turn = rolled(between([0, 0, 1], facing), random() * Math.PI);
  splat.set([2.5 + normal(random), size, size + 0.3 * normal(random), size - 2.5], 6 + rest);
  splat.set(turn, 10 + rest);
}

type Vector = [number, number, number];
type Surface = [place: Vector, facing: Vector, colour: Vector, gloss: number];

function surface(random: Random): Surface {
  const pick = random();
  const turn = random() * 2 * Math.PI;
  const [x, z] = [Math.cos(turn), Math.sin(turn)];
  if (pick < 0.35) {
    const far = 4.5 * Math.sqrt(random());
    const patch = 0.06 * Math.sin(far * x * 3) * Math.sin(far * z * 4);
    const colour: Vector = far < 1.9 ? [0.72, 0.66, 0.58] : [0.3 + patch, 0.5 + patch, 0.14];
    return [[far * x, 0.01 * normal(random), far * z], [0, -1, 0], colour, 0.02];
  }
  if (pick < 0.55) {
    const column = (Math.floor(random() * 8) * Math.PI) / 4;
    const foot: Vector = [1.4 * Math.cos(column), 0, 1.4 * Math.sin(column)];
    const place: Vector = [foot[0] + 0.12 * x, -1.6 * random(), foot[2] + 0.12 * z];
    return [place, [x, 0, z], [0.86, 0.8, 0.72], 0.05];
  }
  const up = random();
  const out = Math.sqrt(1 - up * up);
  if (pick < 0.75) {
    const rib = 0.08 * Math.cos(turn * 16);
    const facing: Vector = [out * x, -up, out * z];
    return [[1.6 * facing[0], -1.6 - 1.2 * up, 1.6 * facing[2]], facing, [0.3, 0.62 + rib, 0.55], 0.12];
  }
  const facing: Vector = [out * x, random() < 0.5 ? up : -up, out * z];
  if (pick < 0.8) {
    const stripe = Math.sin(facing[1] * 12 + turn) > 0.4 ? 0.5 : 0;
    const place: Vector = [0.25 * facing[0], -0.5 + 0.45 * facing[1], 0.25 * facing[2]];
    return [place, facing, [0.2 + stripe, 0.32 + stripe, 0.7], 0.2];
  }
  const tree = pick < 0.9 ? 1 : -1;
  const size = 0.7 + 0.08 * normal(random);
  const place: Vector = [tree * 3 + size * facing[0], -1.6 + size * facing[1], 0.8 + size * facing[2]];
  return [place, facing, tree > 0 ? [0.75, 0.52, 0.1] : [0.24, 0.42, 0.1], 0.06];
}

function between(a: Vector, b: Vector): [number, number, number, number] {
  const w = 1 + a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  if (w < 1e-6) return [0, 1, 0, 0];
  const x = a[1] * b[2] - a[2] * b[1];
  const y = a[2] * b[0] - a[0] * b[2];
  const z = a[0] * b[1] - a[1] * b[0];
  const length = Math.hypot(w, x, y, z);
  return [w / length, x / length, y / length, z / length];
}

// Turned by twice the angle round its own z first.
function rolled([w, x, y]: [number, number, number, number], angle: number) {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return [w * c, x * c + y * s, y * c - x * s, w * s];
}
