import { gunzipSync, gzipSync } from 'node:zlib';
import { Mat4, Quat, Vec3 } from 'playcanvas';
import { describe, expect, test } from 'vitest';
import { make_scene } from '../program/fake/scene';
import { write_compressed_ply } from './compressed_ply';
import { decode, inspect, type Source } from './decode';
import { spatial_order } from './order';
import { write_sog } from './sog';
import { gather_splats, type Pieces, type Splats, type Write } from './splats';
import { adjustment_for, write_spz } from './spz';

async function* pieces(bytes: Iterable<Uint8Array>): Pieces {
  yield* bytes;
}

async function written(write_all: (write: Write) => Promise<unknown>) {
  const parts: Uint8Array[] = [];
  await write_all(async (piece) => void parts.push(piece.slice()));
  return new Uint8Array(await new Blob(parts as BlobPart[]).arrayBuffer());
}

function in_memory(format: Source['format'], bytes: Uint8Array): Source {
  const read = async (_file: string, offset: number, length: number) => bytes.slice(offset, offset + length);
  return { name: `model.${format}`, format, size: bytes.length, read };
}

const tell = () => {};
const model = (count: number, bands?: 0 | 1 | 2 | 3) => gather_splats(pieces([make_scene(count, bands)]));

// The file as the converter understands it.
async function read_back(format: Source['format'], bytes: Uint8Array): Promise<Splats> {
  return gather_splats(pieces([await written((write) => decode(in_memory(format, bytes), write, tell))]));
}

// The largest difference between what was written and what came back. Encoders put neighbours together.
function differences(from: Splats, back: Splats) {
  const order = spatial_order(from.places);
  const most = (width: number, before: ArrayLike<number>, after: ArrayLike<number>) => {
    let largest = 0;
    for (let i = 0; i < order.length * width; ++i) {
      const value = before[order[Math.floor(i / width)]! * width + (i % width)]!;
      largest = Math.max(largest, Math.abs(value - after[i]!));
    }
    return largest;
  };
  return {
    places: most(3, from.places, back.places),
    sizes: most(3, from.sizes, back.sizes),
    colours: most(3, from.colours, back.colours),
    opacities: most(1, from.opacities, back.opacities),
    harmonics: most(from.rest * 3, from.harmonics, back.harmonics) / 4096,
    axes: most(9, axes(from.quats), axes(back.quats)),
  };
}

// Where a splat's three axes point to, either way: both ends of one look the same.
function axes(quats: Float32Array) {
  const all = new Float32Array((quats.length / 4) * 9);
  for (let i = 0; i < quats.length / 4; ++i) {
    const [w, x, y, z] = quats.subarray(i * 4) as unknown as [number, number, number, number];
    const matrix = [
      [1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y)],
      [2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x)],
      [2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)],
    ];
    const products = matrix.flatMap(([a, b, c]) => [a! * a!, a! * b!, b! * c!]);
    all.set(products, i * 9);
  }
  return all;
}

describe.each([
  ['spz', write_spz, { places: 0.0002, sizes: 0.04, colours: 0.02, axes: 0.03, harmonics: 0.07 }],
  ['ply', write_compressed_ply, { places: 0.006, sizes: 0.01, colours: 0.01, axes: 0.01, harmonics: 0.02 }],
  ['sog', write_sog, { places: 0.0005, sizes: 0.1, colours: 0.1, axes: 0.03, harmonics: 0.2 }],
] as const)('%s', (format, write, allowed) => {
  test.each([[9, 3], [257, 0], [1000, 1], [20000, 2], [20000, 3]] as const)(
    'keeps %i splats with %i bands of harmonics',
    async (count, bands) => {
      const splats = await model(count, bands);
      const bytes = await written((out) => write(splats, out, tell));
      expect(await inspect(in_memory(format, bytes))).toEqual({ splatCount: count, shBands: bands, model: null });
      const back = await read_back(format, bytes);
      expect([back.count, back.bands]).toEqual([count, bands]);
      const found = differences(splats, back);
      for (const [what, most] of Object.entries({ ...allowed, opacities: 0.003 }))
        expect(found[what as keyof typeof found], what).toBeLessThan(most);
    },
  );

  test('is refused when it is cut off', async () => {
    const bytes = await written(async (out) => write(await model(1000), out, tell));
    await expect(read_back(format, bytes.slice(0, bytes.length * 0.7))).rejects.toThrow();
  });
});

// The same places with y down, as many programs write them.
function with_y_down(spz: Uint8Array) {
  const plain = gunzipSync(spz);
  for (let at = 16; at < 16 + 9 * plain.readUInt32LE(8); at += 9)
    for (const axis of [3, 6]) plain.writeIntLE(-plain.readIntLE(at + axis, 3), at + axis, 3);
  return plain;
}

describe('an SPZ stands as it did', async () => {
  const splats = await model(5000);
  const ours = await written((out) => write_spz(splats, out, tell));
  const older = with_y_down(ours);
  older[4] = 2;
  test.each([
    ['with y up, from others', gzipSync(gunzipSync(ours))],
    ['with y down, from others', gzipSync(with_y_down(ours))],
    ['from an earlier version', gzipSync(Buffer.concat([older.subarray(0, -5000 * 4), Buffer.alloc(5000 * 3, 128)]))],
  ])('%s', async (_what, bytes) => {
    expect(differences(splats, await read_back('spz', bytes)).places).toBeLessThan(0.0002);
  });

  test('also where that is on its head', async () => {
    const turned = { ...splats, places: splats.places.map((value, i) => (i % 3 === 0 ? value : -value)) };
    const back = await read_back('spz', await written((out) => write_spz(turned, out, tell)));
    expect(differences(turned, back).places).toBeLessThan(0.0002);
  });
});

// Long splats that lie in all directions, and colours that change much with the side from which they're seen.
async function strong_model(): Promise<Splats> {
  const splats = await model(3000, 3);
  const wave = (i: number) => Math.sin(i * 12.9898) * 0.9;
  for (let i = 0; i < splats.count; ++i) {
    const turn = [wave(4 * i), wave(4 * i + 1), wave(4 * i + 2), wave(4 * i + 3)];
    splats.quats.set(turn.map((part) => part / Math.hypot(...turn)), 4 * i);
    splats.sizes.set([-2, -3.5, -5], 3 * i);
    for (let k = 0; k < 45; ++k) splats.harmonics[45 * i + k] = wave(45 * (i % 12) + k) * 4096;
  }
  return splats;
}

// The six different numbers of each splat's covariance, in parts of its largest.
function forms({ count, quats, sizes }: Splats) {
  const all = new Float32Array(count * 6);
  for (let i = 0; i < count; ++i) {
    const turn = new Mat4().setTRS(Vec3.ZERO, new Quat(quats[4 * i + 1], quats[4 * i + 2], quats[4 * i + 3], quats[4 * i]), Vec3.ONE).data;
    const wide = [0, 1, 2].map((axis) => Math.exp(2 * (sizes[3 * i + axis]! + 2)));
    const pairs = [[0, 0], [0, 1], [0, 2], [1, 1], [1, 2], [2, 2]] as const;
    all.set(pairs.map(([a, b]) => wide.reduce((sum, size, axis) => sum + size * turn[4 * axis + a]! * turn[4 * axis + b]!, 0)), 6 * i);
  }
  return all;
}

test.each([
  ['spz', write_spz],
  ['ply', write_compressed_ply],
  ['sog', write_sog],
] as const)('%s keeps how long splats lie, and what they look like from other sides', async (format, write) => {
  const splats = await strong_model();
  const [order, before] = [spatial_order(splats.places), forms(splats)];
  const back = await read_back(format, await written((out) => write(splats, out, tell)));
  const after = forms(back);
  let [form, colour] = [0, 0];
  order.forEach((splat, i) => {
    for (let k = 0; k < 6; ++k) form = Math.max(form, Math.abs(before[splat * 6 + k]! - after[i * 6 + k]!));
    for (let k = 0; k < 45; ++k)
      colour = Math.max(colour, Math.abs(splats.harmonics[splat * 45 + k]! - back.harmonics[i * 45 + k]!) / 4096);
  });
  expect(form).toBeLessThan(0.06);
  expect(colour).toBeLessThan(0.07);
});

test('a splat whose size is no number is as small in files as in the window', async () => {
  const bytes = make_scene(9);
  new DataView(bytes.buffer).setFloat32(bytes.length - 7 * 4, NaN, true);
  const { sizes } = await gather_splats(pieces([bytes]));
  expect(sizes[24]).toBeLessThan(-20);
  expect(sizes[25]).toBeGreaterThan(-20);
});

describe('a model that lies too far out for SPZ', () => {
  async function enlarged(factor: number, centre: number[]) {
    const splats = await model(5000);
    const places = splats.places.map((value, i) => value * factor + centre[i % 3]!);
    return { ...splats, places, sizes: splats.sizes.map((value) => value + Math.log(factor)) };
  }

  test.each([
    ['is moved', 1, [5000, 0, -90000]],
    ['and is too large, is made smaller', 1000, [0, 3000, 0]],
  ])('%s', async (_what, factor, centre) => {
    const splats = await enlarged(factor, centre);
    const { center, scale } = adjustment_for(splats.places)!;
    expect(scale < 1).toBe(factor > 1);
    const back = await read_back('spz', await written((out) => write_spz(splats, out, tell, { center, scale })));
    const places = splats.places.map((value, i) => (value - center[i % 3]!) * scale);
    const found = differences({ ...splats, places, sizes: splats.sizes.map((value) => value + Math.log(scale)) }, back);
    expect(found.places).toBeLessThan(0.01);
    expect(found.sizes).toBeLessThan(0.04);
  });

  test('is the only one that is asked about', async () => {
    expect(adjustment_for((await enlarged(1, [2000, 0, 0])).places)).toBeNull();
  });
});

describe('a PLY from elsewhere', () => {
  const ply = (format: string, properties: string, data: Uint8Array) => {
    const lines = properties.split(',').map((property) => `property ${property}\n`);
    const header = `ply\nformat ${format} 1.0\nelement vertex 1\n${lines.join('')}end_header\n`;
    return Buffer.concat([Buffer.from(header), data]);
  };

  test('loses only the columns that are not of its splats', async () => {
    const plain = Buffer.from(make_scene(1));
    const end = plain.indexOf('end_header');
    const bytes = Buffer.concat([plain.subarray(0, end), Buffer.from('property uchar red\n'), plain.subarray(end), Buffer.from([200])]);
    expect((await read_back('ply', bytes)).places).toEqual((await model(1)).places);
  });

  // What comes before the splats, and behind them.
  test.each([
    ['another element first', 'element vertex', 'element camera 2\nproperty float64 fov\nproperty uchar id\nelement vertex', 18, 0],
    ['obj_info and new names of types', 'element vertex', 'obj_info made by hand\nelement vertex', 0, 0],
    ['faces', 'end_header', 'element face 1\nproperty list uchar int vertex_indices\nend_header', 0, 13],
  ])('is read rightly with %s', async (_what, from, to, before, behind) => {
    const plain = Buffer.from(make_scene(50, 1));
    const end = plain.indexOf('end_header') + 11;
    const header = plain.subarray(0, end).toString().replace(from, to).replaceAll('property float ', 'property float32 ').replaceAll('\n', '\r\n');
    const bytes = Buffer.concat([Buffer.from(header), Buffer.alloc(before, 7), plain.subarray(end), Buffer.alloc(behind, 7)]);
    expect(await read_back('ply', bytes)).toEqual(await model(50, 1));
  });

  test.each([
    ['text', ply('ascii', 'float x,float y,float z', Buffer.from('1 2 3\n')), '文本格式'],
    ['a mesh', ply('binary_little_endian', 'float x,float y,float z', new Uint8Array(12)), '没有高斯模型'],
    ['empty', make_scene(0), '没有高斯模型'],
  ])('is refused when it is %s', async (_what, bytes, why) => {
    await expect(read_back('ply', bytes)).rejects.toThrow(why);
  });

  test('is refused when the harmonics of its last splat are missing', async () => {
    const whole = await written(async (out) => write_compressed_ply(await model(9, 1), out, tell));
    const shorter = Buffer.from(whole.slice(0, -9)).toString('latin1').replace('element sh 9', 'element sh 8');
    await expect(read_back('ply', Buffer.from(shorter, 'latin1'))).rejects.toThrow('文件已损坏');
  });
});

describe('a file that says more than it has is refused', () => {
  const damaged = '文件已损坏';

  // One section, whose splats are kept as floats.
  function ksplat(count: number, kept: number) {
    const bytes = new Uint8Array(5120 + 44 * kept);
    const view = new DataView(bytes.buffer);
    bytes[1] = 1;
    for (const at of [4, 8]) view.setUint32(at, 1, true);
    for (const at of [12, 16, 4096, 4100]) view.setUint32(at, count, true);
    for (let at = 5120; at < bytes.length; at += 44) {
      for (const axis of [0, 1, 2]) view.setFloat32(at + 12 + 4 * axis, 0.1, true);
      view.setFloat32(at + 24, 1, true);
    }
    return bytes;
  }
  test('when a .ksplat was half downloaded', async () => {
    expect((await read_back('ksplat', ksplat(100, 100))).count).toBe(100);
    await expect(read_back('ksplat', ksplat(100, 50))).rejects.toThrow(damaged);
    await expect(read_back('ksplat', ksplat(4e9, 50))).rejects.toThrow(damaged);
  });

  function spz(version: number, count: number) {
    const bytes = new Uint8Array(200);
    new Uint32Array(bytes.buffer).set([0x5053474e, version, count, 0]);
    return bytes;
  }
  test('when an SPZ was cut off, or has fewer splats', async () => {
    await expect(read_back('spz', spz(4, 9))).rejects.toThrow(damaged);
    await expect(read_back('spz', spz(4, 4e9))).rejects.toThrow(damaged);
    await expect(read_back('spz', gzipSync(spz(2, 10)))).rejects.toThrow(damaged);
    await expect(read_back('spz', gzipSync(spz(2, 4e9)))).rejects.toThrow(damaged);
    expect((await read_back('spz', gzipSync(spz(2, 9)))).count).toBe(9);
  });
});
