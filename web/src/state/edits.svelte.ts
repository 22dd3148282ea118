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
import { count_bits } from '../model/bits';
import { all_deleted, most_bytes, type Edits, type EditState } from '../model/edits';
import { unplaced, type Placement } from '../model/place';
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

  constructor(private readonly project: string, readonly edits: Edits, { editing }: GaussianPreview) {
    this.revision = editing?.revision ?? 0;
    this.saved = edits.now;
    keep(project, this);
  }

  // The model was read again. False when it has been changed elsewhere since.
  go_on({ editing, transform }: GaussianPreview, centres: Float32Array) {
    const found = { revision: editing?.revision ?? 0, placement: transform ?? unplaced };
    if (!this.is_version(found) || !this.edits.go_on(centres)) return false;
    [this.is_left, this.failure] = [false, null];
    keep(this.project, this);
    return true;
  }

  // Brings back what the window couldn't save when it closed. If the model has been changed elsewhere since,
  // that can be done again.
  async recover() {
    const lost = await unsaved.get(this.project);
    if (!lost) return;
    const { now, none } = this.edits;
    const { crop, placement } = lost;
    const is_whole = lost.deleted.length === none.length;
    const splats = is_whole ? lost : now; // it was kept of a model that was only half open
    const deleted = count_bits(splats.deleted) ? splats.deleted : none;
    const tidied = splats.tidied?.floaters ? splats.tidied : null; // earlier versions kept only its strength
    if (lost.revision === this.revision) this.edits.change({ deleted, crop, placement, tidied });
    else this.edits.offer({ ...now, deleted, crop, placement, tidied });
  }

  changed() {
    this.is_saved = this.is_same(this.edits.now);
    clearTimeout(this.timer);
    if (this.is_saved) return void unsaved.forget(this.project);
    void this.remember(this.revision);
    this.timer = window.setTimeout(() => void this.save(), moment);
  }
  private remember(revision: number) {
    const { deleted, crop, placement, tidied } = this.edits.now;
    return unsaved.put(this.project, { deleted, crop, placement, tidied, revision });
  }

  // The user leaves the model.
  async leave() {
    this.is_left = true;
    await this.save();
    this.edits.rest();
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

  // Takes away what floats about; without a strength that comes back.
  async tidy(strength: CleanupStrength | null) {
    if (!strength) return this.edits.change({ tidied: null });
    await this.then(async () => {
      // The program saves this in place of the crop and all deletions, which are saved anew afterwards.
      const { none, now } = this.edits;
      if (now.crop || now.deleted !== none) await this.remember(this.revision + 1);
      const mask = await this.after_exports(() => this.clean_up(strength));
      const tidied = { strength, floaters: new Uint8Array(mask) };
      this.saved = { ...this.saved, deleted: none, crop: null, tidied };
      this.edits.change({ tidied, selected: none });
    });
    this.changed(); // also when that was refused
  }

  private async clean_up(strength: CleanupStrength) {
    const { editing, mask } = await apply_gaussian_cleanup({ projectId: this.project, strength });
    this.revision = editing.revision;
    return mask;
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
  is_at(version: Version) {
    return this.is_saved && this.is_version(version);
  }
  private is_version({ revision, placement }: Version) {
    const text = ({ position, rotation, scale }: Placement) => String([position, rotation, scale]);
    return revision === this.revision && text(placement) === text(this.saved.placement);
  }
  private has_same_splats({ deleted, crop, tidied }: Saved) {
    const { saved } = this;
    return deleted === saved.deleted && crop === saved.crop && tidied === saved.tidied;
  }
  private is_same(now: Saved) {
    return this.has_same_splats(now) && now.placement === this.saved.placement;
  }

  private async save_once(now: Saved) {
    const { deleted, crop, placement, tidied } = now;
    if (!this.has_same_splats(now)) {
      // Tidying again finds the same splats, and the program remembers why they are gone.
      if (tidied && !crop && deleted === this.edits.none) await this.clean_up(tidied.strength);
      else {
        const editState = { crop, baseRevision: this.revision };
        const { editId } = await begin_gaussian_edit_save({ projectId: this.project, editState });
        this.revision = (await commit_gaussian_edit_save({ editId }, all_deleted(now))).revision;
      }
      this.saved = { ...this.saved, deleted, crop, tidied };
    }
    if (placement !== this.saved.placement) {
      await save_gaussian_transform({ projectId: this.project, transform: placement });
      this.saved = { ...this.saved, placement };
    }
  }
}

// What was done to a model can be undone until the window closes. Of many models the latest are remembered.
const remembered = new Map<string, SavedEdits>();

function keep(project: string, saved: SavedEdits) {
  remembered.delete(project);
  remembered.set(project, saved);
  let bytes = 0;
  for (const [each, { edits }] of [...remembered].reverse()) {
    bytes += edits.bytes;
    if (bytes > most_bytes) remembered.delete(each);
  }
}

export const edits_before = (project: string) => remembered.get(project);
