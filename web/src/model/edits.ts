// What the user has changed in a model, and the way back. A state is never changed, only replaced; what
// two of them share exists once.
import { count_bits, no_bits, type Bits } from './bits';
import { kept_splats, type Crop } from './crop';
import { unplaced, type Placement } from './place';

export interface EditState {
  readonly deleted: Bits;
  readonly crop: Crop | null;
  readonly placement: Placement;
  readonly selected: Bits;
}

// Old steps are forgotten when all together need more.
const most_bytes = 128 << 20;

export class Edits {
  now: EditState;
  kept: Bits;
  // Called with the state that has been replaced.
  on_change: (before: EditState) => void = () => {};

  private past: EditState[] = [];
  private future: EditState[] = [];

  constructor(private readonly centres: Float32Array, saved: Partial<EditState> = {}) {
    const none = no_bits(centres.length / 3);
    this.now = { deleted: none, crop: null, placement: unplaced, selected: none, ...saved };
    this.kept = this.find_kept();
  }

  get can_undo() {
    return this.past.length > 0;
  }
  get can_redo() {
    return this.future.length > 0;
  }
  get kept_count() {
    return count_bits(this.kept);
  }

  // `joined`: part of the last step, like the moments of one stroke.
  change(part: Partial<EditState>, joined = false) {
    if (!joined) this.past.push(this.now);
    this.future = [];
    while (this.past.length > 1 && this.past.length * 2 * this.kept.length > most_bytes) this.past.shift();
    this.go({ ...this.now, ...part });
  }
  undo() {
    if (!this.can_undo) return;
    this.future.push(this.now);
    this.go(this.past.pop()!);
  }
  redo() {
    if (!this.can_redo) return;
    this.past.push(this.now);
    this.go(this.future.pop()!);
  }

  delete_selected() {
    const { deleted, selected } = this.now;
    this.change({ deleted: deleted.map((byte, i) => byte | selected[i]!), selected: no_bits(this.centres.length / 3) });
  }
  // All others that can be seen are deleted.
  keep_selected() {
    const { deleted, selected } = this.now;
    const { kept } = this;
    const others = deleted.map((byte, i) => byte | (kept[i]! & ~selected[i]!));
    this.change({ deleted: others, selected: no_bits(this.centres.length / 3) });
  }

  private go(next: EditState) {
    const before = this.now;
    this.now = next;
    if (next.deleted !== before.deleted || next.crop !== before.crop || next.placement !== before.placement)
      this.kept = this.find_kept();
    this.on_change(before);
  }
  private find_kept() {
    return kept_splats(this.centres, this.now.deleted, this.now.crop, this.now.placement);
  }
}
