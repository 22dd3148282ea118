// What the steps of a generation have brought, as its events tell it.
import type { PipelineEvent } from '../program/records';

export interface Counts {
  pictures?: number;
  cameras?: number; // of the pictures, those whose place is known
}

const counted_stages = ['extractingFeatures', 'matching', 'reconstructing'];

export function counts_in(events: PipelineEvent[], before: Counts = {}): Counts {
  const counts = { ...before };
  for (const { stage, unit, current, total } of events) {
    if (unit !== 'images' || !total) continue;
    if (counted_stages.includes(stage)) counts.pictures = total;
    if (stage === 'validatingReconstruction') [counts.cameras, counts.pictures] = [current ?? 0, total];
  }
  return counts;
}
