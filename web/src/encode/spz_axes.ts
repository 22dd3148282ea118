// Which way is up in an SPZ. The format says y, but many programs write y down, as a PLY has it, and few files
// tell.
import type { ChunkSource } from '@playcanvas/splat-transform';
import { createChunkDataPool } from '@playcanvas/splat-transform';
import type { Source } from './decode';
import { read_bytes } from './whole';

// Files of this program have "yup" where gzip keeps a date. Readers pass over that.
export const mark_at = 4;
export const mark = 0x00707579;

const looked_at = 20_000;

// `plain` is the file unpacked.
export async function has_y_up(file: Source, plain: Source, model: ChunkSource): Promise<boolean> {
  const [packed, header] = [await read_bytes(file, 0, 8), await read_bytes(plain, 0, 8)];
  if (packed.getUint16(0) === 0x1f8b && packed.getUint32(mark_at, true) === mark) return true;
  const version = header.getUint32(4, true);
  if (version < 3) return false; // of the time when nobody turned them, this program neither
  const { numGaussians: all, layouts } = model.meta;
  const count = Math.min(looked_at, all);
  const indices = Uint32Array.from({ length: count }, (_, i) => Math.floor((i * all) / count));
  const position = createChunkDataPool({ chunkSize: count }).acquire('position', layouts.position!, count);
  await model.read({ indices, indexOffset: 0, count, position });
  return stands(new Float32Array(position.data, 0, 3 * count));
}

// Whether a capture surely stands on its head with y down: its ground is wider than what is above, and most
// splats are near it. Where that doesn't tell, y is down, as most programs write it that keep files of captures.
export function stands(places: Float32Array): boolean {
  const along = (axis: number) => places.filter((_, i) => i % 3 === axis);
  const [x, y, z] = [along(0), along(1), along(2)];
  const [middle_x, middle_z] = [share_of(x, 0.5), share_of(z, 0.5)];
  const away = x.map((value, i) => Math.hypot(value - middle_x, z[i]! - middle_z));
  const [ground, top] = [share_of(y, 0.2), share_of(y, 0.8)];
  const wider = share_of(away.filter((_, i) => y[i]! <= ground), 0.5) / share_of(away.filter((_, i) => y[i]! >= top), 0.5);
  const [low, high] = [share_of(y, 0.05), share_of(y, 0.95)];
  return (low + high - 2 * share_of(y, 0.5)) / (high - low) + Math.log(wider) > 0.1;
}

// The value below which this share of all lies.
const share_of = (values: Float32Array, share: number) => values.slice().sort()[Math.floor(share * (values.length - 1))]!;
