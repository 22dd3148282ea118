// Encodes and decodes models beside the page. It reaches no file itself: the page reads and writes for
// it, a piece at a time (convert.ts).
import { WebPCodec, WorkerQueue } from '@playcanvas/splat-transform';
import webp_url from '@playcanvas/splat-transform/lib/webp.wasm?url';
import tasks_url from '@playcanvas/splat-transform/worker?worker&url';
import { write_compressed_ply } from './compressed_ply';
import type { Job, Phase, Traffic } from './convert';
import { decode, inspect, type Facts, type ReadAt } from './decode';
import { write_sog } from './sog';
import { gather_splats, type Pieces, type Tell, type Write } from './splats';
import { adjustment_for, write_spz, type Adjustment } from './spz';

WebPCodec.wasmUrl = new URL(webp_url, location.href).href;
WorkerQueue.workerUrl = new URL(tasks_url, location.href).href;

const most_at_once = 1_024_000; // bytes that the program takes or gives

let questions = 0;
const waiting = new Map<number, (answer: never) => void>();

// The page answers with what its function of that name gives. Where that fails, the page ends us.
function ask<Name extends keyof Traffic>(name: Name, args: Parameters<Traffic[Name]>, transfer: Transferable[] = []) {
  const id = ++questions;
  postMessage({ id, name, args }, { transfer });
  return new Promise<Awaited<ReturnType<Traffic[Name]>>>((resolve) => waiting.set(id, resolve));
}

const read: ReadAt = async (file, offset, length) =>
  new Uint8Array(await ask('read', [file, offset, Math.min(length, most_at_once)]));

const part =
  (phase: Phase, from = 0, to = 1): Tell =>
  (share) =>
    postMessage({ share: from + (to - from) * share, phase });

// Some pieces are on their way while one is worked on.
async function* pieces(file: string, size: number, tell: Tell): Pieces {
  const coming: Promise<Uint8Array>[] = [];
  for (let asked = 0, done = 0; done < size; ) {
    for (; asked < size && coming.length < 4; asked += most_at_once) coming.push(read(file, asked, most_at_once));
    const piece = await coming.shift()!;
    if (piece.length === 0) throw new Error('PLY data length mismatch');
    yield piece;
    tell((done += piece.length) / size);
  }
}

// Gives what `write_all` writes to the page, in as few pieces as the program allows.
async function collect(write_all: (write: Write) => Promise<unknown>): Promise<number> {
  let block = new Uint8Array(most_at_once);
  let filled = 0;
  let sent = 0;
  const send = async () => {
    const piece = filled === block.length ? block : block.slice(0, filled);
    await ask('write', [sent, piece], [piece.buffer]);
    sent += filled;
    filled = 0;
    if (piece === block) block = new Uint8Array(most_at_once);
  };
  await write_all(async (piece) => {
    while (piece.length > 0) {
      const part = piece.subarray(0, block.length - filled);
      block.set(part, filled);
      filled += part.length;
      piece = piece.subarray(part.length);
      if (filled === block.length) await send();
    }
  });
  if (filled > 0) await send();
  return sent;
}

async function run(job: Job): Promise<Facts | null> {
  const format = job.format === 'compressedPly' ? 'ply' : job.format;
  if (job.task === 'decode') {
    const { name, size } = job;
    let found!: Facts;
    await collect(async (write) => (found = await decode({ name, format, size, read }, write, part('encoding'))));
    return found;
  }

  const splats = await gather_splats(pieces('source', job.size, part('preparing', 0, 0.3)));
  let adjustment: Adjustment | null = null;
  if (job.format === 'spz' && (adjustment = adjustment_for(splats.places)))
    if (!(await ask('adjust', [adjustment]))) return null;
  const size = await collect((write) => {
    const tell = part('encoding', 0.3, 1);
    if (job.format === 'sog') return write_sog(splats, write, tell);
    if (job.format === 'spz') return write_spz(splats, write, tell, adjustment ?? undefined);
    return write_compressed_ply(splats, write, tell);
  });
  part('validating')(1);
  // What the file itself says, as the program has it now.
  const read_output: ReadAt = (_name, offset, length) => read('output', offset, length);
  return inspect({ name: `output.${format}`, format, size, read: read_output });
}

onmessage = async ({ data }: MessageEvent<Job | { id: number; answer: never }>) => {
  if ('id' in data) {
    waiting.get(data.id)!(data.answer);
    waiting.delete(data.id);
    return;
  }
  try {
    postMessage({ done: await run(data) });
  } catch (failure) {
    postMessage({ failed: failure instanceof Error ? failure.message : String(failure) });
  }
};
