// Files as the converter needs them. Its readers believe what a file says of itself: they give zeros for what
// is missing, or take gigabytes for splats that were never there. So this looks first.
import { read_ply_header } from '../model/ply';
import { pieces_of } from '../model/read';
import type { Source } from './decode';

const damaged = (why = 'shorter than it says') => new Error(why);

export async function whole(source: Source): Promise<Source> {
  if (source.format === 'ply') return plain_ply(source);
  if (source.format === 'spz') return unpacked_spz(source);
  if (source.format === 'ksplat') await check_ksplat(source);
  return source;
}

export async function read_bytes({ name, read }: Source, from: number, length: number): Promise<DataView> {
  const bytes = new Uint8Array(length);
  let filled = 0;
  while (filled < length) {
    const piece = await read(name, from + filled, length - filled);
    if (piece.length === 0) throw damaged();
    bytes.set(piece, filled);
    filled += piece.length;
  }
  return new DataView(bytes.buffer);
}

// Each type of a PLY's properties by its two names, with the older one and its size.
const types = new Map<string, { type: string; size: number }>();
for (const line of ['char int8 1', 'uchar uint8 1', 'short int16 2', 'ushort uint16 2', 'int int32 4', 'uint uint32 4', 'float float32 4', 'double float64 8']) {
  const [type, newer, size] = line.split(' ') as [string, string, string];
  for (const name of [type, newer]) types.set(name, { type, size: Number(size) });
}

// The same splats below a header of our own, without the elements that other programs add.
async function plain_ply(source: Source): Promise<Source> {
  let header;
  for (let size = 1 << 14; !header; size *= 4) {
    const start = await read_bytes(source, 0, Math.min(size, source.size));
    header = read_ply_header(new Uint8Array(start.buffer), damaged);
    if (!header && size >= source.size) throw damaged();
  }

  const lines = ['ply', `format ${header.format}`];
  const parts: { from: number; size: number }[] = [];
  let at = header.size; // not a number behind lists, whose size nobody knows
  for (const { name, count, properties } of header.elements) {
    const size = count && count * properties.reduce((sum, [type]) => sum + (types.get(type!)?.size ?? NaN), 0);
    if (['chunk', 'vertex', 'sh'].includes(name)) {
      if (!(at + size <= source.size) && !header.format.startsWith('ascii')) throw damaged();
      lines.push(`element ${name} ${count}`);
      for (const [type, property] of properties) lines.push(`property ${types.get(type!)?.type} ${property}`);
      parts.push({ from: at, size });
    }
    at += size;
  }
  if (at < source.size && !header.format.startsWith('ascii')) throw damaged('longer than it says');

  const text = new TextEncoder().encode(`${lines.join('\n')}\nend_header\n`);
  const read: Source['read'] = async (file, offset, length) => {
    if (offset < text.length) return text.slice(offset, offset + length);
    offset -= text.length;
    for (const { from, size } of parts) {
      if (offset < size) return source.read(file, from + offset, Math.min(length, size - offset));
      offset -= size;
    }
    return new Uint8Array();
  };
  return { ...source, size: parts.reduce((sum, { size }) => sum + size, text.length), read };
}

// Up to version 3 all of an SPZ is packed, its count, too. No more is unpacked than that stands for.
async function unpacked_spz(source: Source): Promise<Source> {
  const header_size = 16;
  const start = await read_bytes(source, 0, header_size);
  if (start.getUint16(0) !== 0x1f8b) {
    check_spz_count(start, source);
    return source;
  }
  let at = 0;
  const packed = new ReadableStream<Uint8Array<ArrayBuffer>>({
    async pull(to) {
      const piece = await source.read(source.name, at, 1 << 20);
      at += piece.length;
      if (piece.length > 0) to.enqueue(piece.slice());
      else to.close();
    },
  });
  let plain = new Uint8Array(header_size);
  let filled = 0;
  for await (let piece of pieces_of(new Response(packed.pipeThrough(new DecompressionStream('gzip'))))) {
    while (piece.length > 0 && filled < plain.length) {
      const part = piece.subarray(0, plain.length - filled);
      plain.set(part, filled);
      piece = piece.subarray(part.length);
      filled += part.length;
      if (filled !== header_size) continue;
      const header = new DataView(plain.buffer);
      const count = check_spz_count(header, source);
      const harmonics = ((header.getUint8(12) + 1) ** 2 - 1) * 3;
      const all = new Uint8Array(header_size + count * ((header.getUint32(4, true) === 2 ? 19 : 20) + harmonics));
      all.set(plain);
      plain = all;
    }
    if (filled === plain.length) break;
  }
  if (filled < plain.length) throw damaged();
  const read: Source['read'] = async (_file, offset, length) => plain.subarray(offset, offset + length);
  return { ...source, size: plain.length, read };
}

// Even splats that are much alike take a byte each.
function check_spz_count(header: DataView, { size }: Source): number {
  const count = header.getUint32(8, true);
  if (count > size + 65536) throw damaged();
  return count;
}

// Its sections follow each other, each with the buckets that its splats lie in.
async function check_ksplat(source: Source) {
  const header = await read_bytes(source, 0, 4096);
  const sections = header.getUint32(4, true);
  let end = 4096 + 1024 * sections;
  if (end > source.size) throw damaged();
  const [bytes, harmonic] = [[44, 4], [24, 2], [24, 1]][header.getUint16(20, true)] ?? [NaN, NaN];
  let splats = 0;
  for (let i = 0; i < sections; ++i) {
    const section = await read_bytes(source, 4096 + 1024 * i, 1024);
    const [count, room, buckets, partial] = [0, 4, 12, 36].map((at) => section.getUint32(at, true)) as [number, number, number, number];
    const harmonics = ((section.getUint16(40, true) + 1) ** 2 - 1) * 3;
    end += room * (bytes! + harmonics * harmonic!) + buckets * section.getUint16(20, true) + partial * 4;
    if (count > room) throw damaged();
    splats += count;
  }
  if (!(end <= source.size) || splats !== header.getUint32(16, true)) throw damaged();
}
