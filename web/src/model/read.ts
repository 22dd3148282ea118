// Reads splat models, which are kept in one dialect of PLY: binary little-endian, a `vertex` element
// of 32-bit floats only, spherical harmonics of degree 0 to 3. The program's own reader has the same
// rules and the same words for what it refuses.
//
// A model is handed on in blocks while its bytes still arrive, so nobody ever holds the whole file.
// Splats keep their order: the number of a splat is its bit in the list of deleted ones.

import { read_ply_header, type PlyHeader } from './ply';

export interface SplatLayout {
  count: number; // splats in the model
  stride: number; // floats that each has
  bands: 0 | 1 | 2 | 3; // of spherical harmonics
  at: Record<string, number>; // a property's place among a splat's floats; `f_rest_` is channel-major
}

// Gets whole splats, `stride` floats for each, the first being splat `first` of the model. The
// block is used again afterwards.
export type TakeBlock = (block: Float32Array, first: number) => void;

const block_bytes = 1 << 20;
const required = 'x y z f_dc_0 f_dc_1 f_dc_2 opacity scale_0 scale_1 scale_2 rot_0 rot_1 rot_2 rot_3';
const rest_counts = [0, 9, 24, 45];

// `begin` learns the layout, makes room and answers who takes the blocks.
export async function read_splats(
  bytes: AsyncIterable<Uint8Array>,
  begin: (layout: SplatLayout) => TakeBlock,
): Promise<SplatLayout> {
  let start = new Uint8Array();
  let layout: SplatLayout | undefined;
  let take: TakeBlock = () => {};
  let block = new Float32Array();
  let filling = new Uint8Array();
  let filled = 0;
  let done = 0;

  const add = (piece: Uint8Array) => {
    const { count, stride } = layout!;
    while (piece.length > 0 && done < count) {
      const size = Math.min(filling.length, (count - done) * stride * 4);
      const part = piece.subarray(0, size - filled);
      filling.set(part, filled);
      filled += part.length;
      piece = piece.subarray(part.length);
      if (filled < size) return;
      take(block.subarray(0, size / 4), done);
      done += size / 4 / stride;
      filled = 0;
    }
  };

  for await (const piece of bytes) {
    if (layout) {
      add(piece);
      continue;
    }
    start = joined(start, piece);
    const header = read_ply_header(start, refusal);
    if (!header) continue;
    layout = read_layout(header);
    take = begin(layout);
    const record = layout.stride * 4;
    block = new Float32Array(Math.max(1, Math.floor(block_bytes / record)) * layout.stride);
    filling = new Uint8Array(block.buffer);
    add(start.subarray(header.size));
  }
  if (!layout) throw refusal('PLY header 未完整结束');
  if (done < layout.count) throw refusal('PLY data length mismatch');
  return layout;
}

// The pieces of a reply in the order in which they arrive. (Not every browser can iterate a stream.)
export async function* pieces_of(reply: Response): AsyncGenerator<Uint8Array> {
  const reader = reply.body!.getReader();
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value;
  } finally {
    await reader.cancel();
  }
}

function refusal(reason: string) {
  return new Error(`第一阶段仅支持 Torvane/Brush binary_little_endian Gaussian PLY：${reason}`);
}

function joined(a: Uint8Array, b: Uint8Array) {
  const both = new Uint8Array(a.length + b.length);
  both.set(a);
  both.set(b, a.length);
  return both;
}

function read_layout({ format, elements }: PlyHeader): SplatLayout {
  const vertices = elements.filter(({ name }) => name === 'vertex');
  if (vertices.length > 1) throw refusal('vertex 包含重复声明');
  if (elements.some(({ name, count }) => name !== 'vertex' && count !== 0)) throw refusal('仅支持 vertex 数据元素');
  const { count, properties } = vertices[0] ?? { count: 0, properties: [] };
  const at: Record<string, number> = Object.create(null);
  let stride = 0;
  for (const [type, name, ...more] of properties) {
    if (!name || more.length > 0 || (type !== 'float' && type !== 'float32'))
      throw refusal('vertex 只支持标量 float32 属性');
    if (name in at) throw refusal('vertex 包含重复属性');
    at[name] = stride++;
  }
  if (format !== 'binary_little_endian 1.0' || !count || stride === 0) throw refusal('格式、vertex 数量或属性布局无效');
  for (const name of required.split(' ')) if (!(name in at)) throw refusal(`缺少 ${name} 属性`);

  let rest = 0;
  while (`f_rest_${rest}` in at) ++rest;
  const bands = rest_counts.indexOf(rest);
  if (bands < 0) throw refusal('f_rest 属性必须完整对应 SH degree 0–3');
  if (Object.keys(at).some((name) => /^f_rest_\+?\d+$/.test(name) && Number(name.slice(7)) >= rest))
    throw refusal('f_rest 属性编号不连续');
  return { count, stride, bands: bands as SplatLayout['bands'], at };
}
