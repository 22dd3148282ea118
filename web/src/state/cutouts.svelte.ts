// The removal of backgrounds from what phones have sent. It goes on while other screens are shown.
import { SvelteMap } from 'svelte/reactivity';
import { listen, phone_link_cutout } from '../program/commands';
import { failure_of, type Failure } from '../program/failures';
import type { CutoutProgress } from '../program/records';

interface Cutout {
  progress: CutoutProgress | null; // null when it has ended
  downloaded: boolean; // what it needs, which takes the bar's first half the first time
  failure: Failure | null;
}

export const cutouts = new SvelteMap<string, Cutout>(); // by capture

export function share_of({ progress, downloaded }: Cutout) {
  if (!progress?.total) return null;
  const share = (100 * progress.done) / progress.total;
  if (progress.phase === 'download') return share / 2;
  return downloaded ? 50 + share / 2 : share;
}

listen('phone-link://cutout', (progress) => {
  const now = cutouts.get(progress.sessionId);
  if (!now?.progress || !['download', 'photos'].includes(progress.phase)) return;
  cutouts.set(progress.sessionId, { ...now, progress, downloaded: now.downloaded || progress.phase === 'download' });
});

export async function cut_out(sessionId: string) {
  const progress = { sessionId, phase: 'photos', done: 0, total: 0, message: null };
  cutouts.set(sessionId, { progress, downloaded: false, failure: null });
  const failure = await phone_link_cutout({ sessionId }).then(() => null, failure_of);
  cutouts.set(sessionId, { progress: null, downloaded: false, failure });
}
