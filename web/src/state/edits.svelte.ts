// What the user does to a model saves itself a moment later, as a new revision. Undone things are saved
// again the same way.
import {
  apply_gaussian_cleanup,
  begin_gaussian_edit_save,
  commit_gaussian_edit_save,
  save_gaussian_transform,
} from '../program/commands';
import type { CleanupStrength, GaussianPreview } from '../program/records';
import { failure_of, is_named, type Failure } from '../program/failures';
import type { Bits } from '../model/bits';
import type { Edits, EditState } from '../model/edits';
import type { Placement } from '../model/place';
import { Memory } from './memory';

const moment = 600; // milliseconds without a further change

const is_busy = (refusal: unknown) => is_named(failure_of(refusal), 'export_runs');

// Of a model, as it is saved. Its placement isn't counted among the revisions.
export interface Version {
  revision: number;
  placement: Placement;
}

type Saved = Pick<EditState, 'deleted' | 'crop' | 'placement' | 'tidied'>;

// Written at once and forgotten when it is saved: a window that closes in between loses nothing.
const unsaved = new Memory<Saved & { revision: number }>('unsaved');

export class SavedEdits {
  is_saved = $state(true);
  failure = $state.raw<Failure | null>(null);
  waits = $state(false); // to tidy, until an export has read the model
  revision = $state(0);

  private saved: Saved;
  private timer = 0;
  private is_left = false;
  private work: Promise<void> = Promise.resolve();

  constructor(private readonly project: string, private readonly edits: Edits, { editing }: GaussianPreview) {
    this.revision = editing?.revision ?? 0;
    this.saved = edits.now;
  }

  // Brings back what the window couldn't save when it closed. If the model has been changed elsewhere since,
  // that can be done again.
  async recover() {
    const lost = await unsaved.get(this.project);
    if (!lost) return;
    const { now } = this.edits;
    const { crop, placement } = lost;
    const is_whole = lost.deleted.length === now.deleted.length;
    const { deleted, tidied } = is_whole ? lost : now; // it was kept of a model that was only half open
    if (lost.revision === this.revision) this.edits.change({ deleted, crop, placement, tidied });
    else this.edits.offer({ ...now, deleted, crop, placement, tidied });
  }

  changed() {
    const { deleted, crop, placement, tidied } = this.edits.now;
    this.is_saved = this.is_same(this.edits.now);
    clearTimeout(this.timer);
    if (this.is_saved) return void unsaved.forget(this.project);
    void unsaved.put(this.project, { deleted, crop, placement, tidied, revision: this.revision });
    this.timer = window.setTimeout(() => void this.save(), moment);
  }

  // The user leaves the model.
  leave(): Promise<void> {
    this.is_left = true;
    return this.save();
  }

  // Resolves when all is saved, or when that has failed: see `failure`.
  save(): Promise<void> {
    clearTimeout(this.timer);
    return this.then(async () => {
      while (!this.is_same(this.edits.now)) await this.save_once(this.edits.now);
      this.is_saved = true;
      await unsaved.forget(this.project);
    });
  }

  // Deletes what floats about, in place of the crop and all deletions. Without a strength all comes back.
  tidy(strength: CleanupStrength | null): Promise<void> {
    clearTimeout(this.timer);
    return this.then(async () => {
      const { editing, mask } = await this.after_exports(() => this.clean_up(strength));
      const deleted: Bits = new Uint8Array(mask);
      this.revision = editing.revision;
      this.saved = { ...this.saved, deleted, crop: null, tidied: editing.cleanup };
      this.edits.change({ deleted, crop: null, tidied: editing.cleanup, selected: new Uint8Array(deleted.length) });
    });
  }

  private clean_up(strength: CleanupStrength | null) {
    return apply_gaussian_cleanup({ projectId: this.project, strength: strength ?? undefined });
  }

  // When the user leaves the model, what waits isn't done any more.
  private async after_exports<Reply>(step: () => Promise<Reply>): Promise<Reply> {
    try {
      for (;;) {
        try {
          return await step();
        } catch (refusal) {
          if (this.is_left || !is_busy(refusal)) throw refusal;
        }
        this.waits = true;
        await new Promise((go_on) => setTimeout(go_on, moment));
      }
    } finally {
      this.waits = false;
    }
  }

  // One after the other, in the order in which they were asked for.
  private then(step: () => Promise<void>) {
    this.work = this.work.then(async () => {
      try {
        this.failure = null;
        await step();
      } catch (refusal) {
        // An export reads the model as it was. What has changed since waits for its end.
        if (is_busy(refusal)) this.timer = window.setTimeout(() => void this.save(), 2000);
        else this.failure = failure_of(refusal);
      }
    });
    return this.work;
  }

  // Nothing has changed since then.
  is_at({ revision, placement }: Version) {
    const text = ({ position, rotation, scale }: Placement) => String([position, rotation, scale]);
    return this.is_saved && revision === this.revision && text(placement) === text(this.saved.placement);
  }
  private is_same({ deleted, crop, placement }: Saved) {
    const { saved } = this;
    return deleted === saved.deleted && crop === saved.crop && placement === saved.placement;
  }

  private async save_once(now: Saved) {
    const { deleted, crop, placement, tidied } = now;
    if (tidied && deleted !== this.saved.deleted) {
      // It finds the same splats again, and remembers why they are gone.
      this.revision = (await this.clean_up(tidied)).editing.revision;
      this.saved = { ...this.saved, deleted, crop, tidied };
    } else if (deleted !== this.saved.deleted || crop !== this.saved.crop) {
      const editState = { crop, baseRevision: this.revision };
      const { editId } = await begin_gaussian_edit_save({ projectId: this.project, editState });
      this.revision = (await commit_gaussian_edit_save({ editId }, deleted)).revision;
      this.saved = { ...this.saved, deleted, crop, tidied: null };
    }
    if (placement !== this.saved.placement) {
      await save_gaussian_transform({ projectId: this.project, transform: placement });
      this.saved = { ...this.saved, placement };
    }
  }
}
