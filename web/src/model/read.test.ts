import { describe, expect, test } from 'vitest';
import { read_splats } from './read';

const plain = 'x y z f_dc_0 f_dc_1 f_dc_2 opacity scale_0 scale_1 scale_2 rot_0 rot_1 rot_2 rot_3'.split(' ');
const rest = (count: number) => Array.from({ length: count }, (_, i) => `f_rest_${i}`);

function header(count: number | string, names: string[]) {
  const properties = names.map((name) => `property float ${name}\n`).join('');
  return `ply\nformat binary_little_endian 1.0\nelement vertex ${count}\n${properties}end_header\n`;
}

async function* pieces(text: string, data: ArrayBufferLike, size: number) {
  const start = new TextEncoder().encode(text);
  const bytes = new Uint8Array(start.length + data.byteLength);
  bytes.set(start);
  bytes.set(new Uint8Array(data), start.length);
  for (let at = 0; at < bytes.length; at += size) yield bytes.slice(at, at + size);
}

// The numbers 0, 1, 2 ... as they come out, however the file is cut into pieces.
async function read_counted(names: string[], count: number, size: number, extra = 0) {
  const numbers = Float32Array.from({ length: count * names.length + extra }, (_, i) => i);
  const read: number[] = [];
  const layout = await read_splats(pieces(header(count, names), numbers.buffer, size), ({ stride }) => (block, first) => {
    expect(first * stride).toBe(read.length);
    for (const number of block) read.push(number);
  });
  return { layout, read };
}

describe('read_splats', () => {
  test.each([7, 1000, 1 << 22])('gives every splat in its order, from pieces of %i bytes', async (size) => {
    const names = [...plain, 'nx', ...rest(45)];
    const { layout, read } = await read_counted(names, 9000, size < 100 ? 64000 + size : size, 3);
    expect(layout).toMatchObject({ count: 9000, stride: names.length, bands: 3 });
    expect(layout.at.f_rest_0).toBe(15);
    expect(read.length).toBe(9000 * names.length);
    expect(read.every((number, i) => number === i)).toBe(true);
  });

  const accepted: [string, string][] = [
    ['Windows line ends', header(1, plain).replaceAll('\n', '\r\n')],
    ['float32', header(1, plain).replaceAll('float', 'float32')],
    ['an empty element', header(1, plain).replace('end_header', 'element face 0\nproperty list uchar int i\nend_header')],
  ];
  test.each(accepted)('takes %s', async (_, text) => {
    const layout = await read_splats(pieces(text, new ArrayBuffer(plain.length * 4), 50), () => () => {});
    expect(layout).toMatchObject({ count: 1, stride: plain.length, bands: 0 });
  });

  const refused: [string, string][] = [
    [header(1, plain).replace('ply', 'pla'), '缺少 ply 文件标识'],
    [header(1, plain).replace('end_header', ''), 'PLY header 未完整结束'],
    [header('-1', plain), 'element 数量无效'],
    [header(0, plain), '格式、vertex 数量或属性布局无效'],
    [header(1, plain).replace('little', 'big'), '格式、vertex 数量或属性布局无效'],
    [header(1, plain).replace('float x', 'double x'), 'vertex 只支持标量 float32 属性'],
    [header(1, [...plain, 'x']), 'vertex 包含重复属性'],
    [header(1, plain.slice(1)), '缺少 x 属性'],
    [header(1, plain).replace('end_header', 'element face 1\nend_header'), '仅支持 vertex 数据元素'],
    [header(1, [...plain, ...rest(44)]), 'f_rest 属性必须完整对应 SH degree 0–3'],
    [header(1, [...plain, ...rest(9), 'f_rest_10']), 'f_rest 属性编号不连续'],
    [header(2, plain), 'PLY data length mismatch'],
  ];
  test.each(refused)('refuses %j', async (text, reason) => {
    const read = read_splats(pieces(text, new ArrayBuffer(plain.length * 4), 1000), () => () => {});
    await expect(read).rejects.toThrow(`Gaussian PLY：${reason}`);
  });
});
