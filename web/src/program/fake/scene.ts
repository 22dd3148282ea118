// A small place that anybody recognises, as a splat model: a chequered lawn, a red box, a blue ball,
// a green bush, a yellow F that tells left from right, and a few splats that float about. As in every
// model of a capture, y points down in the file.

type Colour = [number, number, number];
interface Dot {
  at: Colour;
  colour: Colour;
  size: number;
}

export function make_scene(count: number, bands: 0 | 1 | 2 | 3 = 0, place = (at: Colour) => at): Uint8Array<ArrayBuffer> {
  const rest = [0, 9, 24, 45][bands]!;
  const names = ['x', 'y', 'z', 'f_dc_0', 'f_dc_1', 'f_dc_2'];
  for (let i = 0; i < rest; ++i) names.push(`f_rest_${i}`);
  names.push('opacity', 'scale_0', 'scale_1', 'scale_2', 'rot_0', 'rot_1', 'rot_2', 'rot_3');
  const header = new TextEncoder().encode(
    `ply\nformat binary_little_endian 1.0\nelement vertex ${count}\n` +
      names.map((name) => `property float ${name}\n`).join('') +
      'end_header\n',
  );
  const file = new Uint8Array(header.length + count * names.length * 4);
  file.set(header);

  const random = generator();
  const record = new Float32Array(names.length);
  const bytes = new Uint8Array(record.buffer);
  for (let i = 0; i < count; ++i) {
    const { at, colour, size } = dot(random, count);
    record.set(place(at));
    for (let channel = 0; channel < 3; ++channel) record[3 + channel] = (colour[channel]! - 0.5) / 0.282;
    for (let k = 0; k < rest; ++k) record[6 + k] = (random() - 0.5) * 0.1;
    record[6 + rest] = 1.5 + 2.5 * random();
    for (let axis = 0; axis < 3; ++axis) record[7 + rest + axis] = Math.log(size) + (random() - 0.5) * 0.6;
    const turn = [1, random() - 0.5, random() - 0.5, random() - 0.5];
    record.set(turn.map((part) => part / Math.hypot(...turn)), 10 + rest);
    file.set(bytes, header.length + i * bytes.length);
  }
  return file;
}

// By 24 degrees about x, then by 15 about z.
export function lay_askew([x, y, z]: Colour): Colour {
  const turn = (a: number, b: number, degrees: number): [number, number] => {
    const [cosine, sine] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
    return [a * cosine - b * sine, a * sine + b * cosine];
  };
  [y, z] = turn(y, z, 24);
  [x, y] = turn(x, y, 15);
  return [x, y, z];
}

// The same numbers each time (mulberry32).
function generator() {
  let state = 7;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

function dot(random: () => number, count: number): Dot {
  const part = random();
  const between = (low: number, high: number) => low + (high - low) * random();
  const spread = Math.sqrt(1 / count);
  if (part < 0.4) {
    const [turn, far] = [between(0, 2 * Math.PI), 6 * Math.sqrt(random())];
    const [x, z] = [far * Math.cos(turn), far * Math.sin(turn)];
    const dark = (Math.floor(x) + Math.floor(z)) & 1;
    return { at: [x, 0, z], colour: dark ? [0.3, 0.5, 0.2] : [0.62, 0.64, 0.5], size: 8 * spread };
  }
  if (part < 0.6) {
    const side = Math.floor(random() * 6);
    const place = [between(-0.6, 0.6), between(-0.6, 0.6), between(-0.6, 0.6)];
    place[side >> 1] = side & 1 ? 0.6 : -0.6;
    const colours: Colour[] = [[0.8, 0.15, 0.1], [0.7, 0.2, 0.15], [0.95, 0.45, 0.3], [0.5, 0.1, 0.1], [0.85, 0.25, 0.1], [0.7, 0.1, 0.2]];
    return { at: [place[0]! - 1.8, place[1]! - 0.6, place[2]!], colour: colours[side]!, size: 3 * spread };
  }
  if (part < 0.78) {
    const height = between(-1, 1);
    const [turn, wide] = [between(0, 2 * Math.PI), Math.sqrt(1 - height * height)];
    const light = Math.max(0, -height) * 0.3;
    const at: Colour = [1.7 + 0.8 * wide * Math.cos(turn), 0.8 * height - 0.8, 0.3 + 0.8 * wide * Math.sin(turn)];
    return { at, colour: [0.1 + light, 0.3 + light, 0.75 + light], size: 3.5 * spread };
  }
  if (part < 0.92) {
    const soft = () => random() + random() + random() - 1.5;
    return { at: [soft(), soft() - 1.6, soft() + 2.5], colour: [0.1, between(0.3, 0.6), 0.1], size: 6 * spread };
  }
  if (part < 0.998) {
    const stroke = [[-0.5, -0.35, -1.6, 0], [-0.5, 0.4, -1.6, -1.45], [-0.5, 0.2, -0.95, -0.8]][Math.floor(random() * 3)]!;
    const at: Colour = [between(stroke[0]!, stroke[1]!), between(stroke[2]!, stroke[3]!), between(-2.1, -2)];
    return { at, colour: [0.95, 0.8, 0.1], size: 2 * spread };
  }
  return { at: [between(-9, 9), between(-7, 0), between(-9, 9)], colour: [0.5, 0.5, 0.5], size: 0.03 };
}
