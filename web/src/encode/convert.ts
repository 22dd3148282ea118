// The page's side of the encoder: starts it, and reads and writes for it.
import type { GaussianFileFormat, ModelFormat } from '../program/records';
import type { Facts } from './decode';
import type { Adjustment } from './spz';

export type Job =
  | { task: 'encode'; format: Exclude<ModelFormat, 'ply'>; size: number } // the file "source", a PLY
  | { task: 'decode'; format: GaussianFileFormat; name: string; size: number };

// It may ask at the end of preparing, and reads its own file when it is validating.
export type Phase = 'preparing' | 'encoding' | 'validating';
export type TellPhase = (share: number, phase: Phase) => void;

export interface Traffic {
  // Fewer bytes where the file ends. An encoder reads "source", and in the end its own "output".
  read(file: string, offset: number, length: number): Promise<ArrayBuffer>;
  write(offset: number, piece: Uint8Array<ArrayBuffer>): Promise<unknown>;
  // May an SPZ hold the model moved, and perhaps smaller? Without it there is none.
  adjust(adjustment: Adjustment): Promise<boolean>;
}

// Gives what the encoded file or the source says of itself, and null when the user wants no adjustment.
export async function convert(job: Job, traffic: Traffic, tell: TellPhase, signal: AbortSignal) {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise<Facts | null>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      worker.onerror = ({ message }) => reject(new Error(message));
      worker.onmessage = ({ data }) => {
        if ('share' in data) return tell(data.share, data.phase);
        if ('done' in data) return resolve(data.done);
        if ('failed' in data) return reject(new Error(data.failed));
        const answer = traffic[data.name as keyof Traffic] as (...args: unknown[]) => Promise<unknown>;
        answer(...data.args).then((answer) => {
          worker.postMessage({ id: data.id, answer }, answer instanceof ArrayBuffer ? [answer] : []);
        }, reject);
      };
      worker.postMessage(job);
    });
  } finally {
    worker.terminate();
  }
}
