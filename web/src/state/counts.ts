// What the steps of a generation have brought, as its events tell it.
import type { PipelineEvent } from '../program/records';

export interface Counts {
  pictures?: number;
  cameras?: number; // of the pictures, those whose place is known
}

const counted_stages = ['extractingFeatures', 'matching', 'reconstructing'];

export function counts_in(events: PipelineEvent[], before: Counts = {}): Counts {
  const counts = { ...before };
  for (const { stage, unit, total, message } of events) {
    if (unit === 'images' && total && counted_stages.includes(stage)) counts.pictures = total;
    // The check of the reconstruction says both: "396/402".
    const checked = stage === 'validatingReconstruction' && /(\d+)\/(\d+)/.exec(message);
    if (checked) [counts.cameras, counts.pictures] = [Number(checked[1]), Number(checked[2])];
  }
  return counts;
}
