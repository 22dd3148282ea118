// What the user has changed in a model, and the way back. A state is never changed, only replaced; what
// two of them share exists once.
import { Vec3 } from 'playcanvas';
import { all_bits, count_bits, either, no_bits, without, type Bits } from './bits';
import { kept_splats, type Crop } from './crop';
import { placing, unplaced, type Placement, type Triple } from './place';

export interface EditState {
  readonly deleted: Bits; // by the user
  readonly crop: Crop | null;
  readonly placement: Placement;
  readonly selected: Bits;
  readonly tidied: { strength: Tidiness; floaters: Bits } | null;
}

export type Tidiness = 'light' | 'normal' | 'strong';

// Old steps are forgotten when all together need more.
export const most_bytes = 128 << 20;

export class Edits {
  now: EditState;
  kept: Bits;
  // Called with the state that has been replaced.
  on_change: (before: EditState) => void = () => {};

  private past: EditState[] = [];
  private future: EditState[] = [];

  readonly none: Bits; // `deleted` is this one when the user has deleted nothing
  private readonly nowhere: Bits; // splats at infinity, which nobody sees and no export has
  readonly all_count: number; // of the others

  constructor(private centres: Float32Array, saved: Partial<EditState> = {}) {
    const none = (this.none = no_bits(centres.length / 3));
    this.nowhere = at_infinity(centres);
    this.all_count = centres.length / 3 - count_bits(this.nowhere);
    this.now = { deleted: none, crop: null, placement: unplaced, selected: none, tidied: null, ...saved };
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
  // Of what the user has deleted, and of what only tidying has taken away.
  get deleted_count() {
    return count_bits(without(this.now.deleted, this.nowhere));
  }
  get floaters_count() {
    const { deleted, tidied } = this.now;
    return tidied ? count_bits(without(tidied.floaters, either(deleted, this.nowhere))) : 0;
  }
  get bytes() {
    return (this.past.length + this.future.length) * 2 * this.kept.length;
  }

  // Between two looks at the model it isn't kept in memory.
  rest() {
    this.centres = new Float32Array();
    this.on_change = () => {};
  }
  // False when the model is another by now.
  go_on(centres: Float32Array) {
    if (no_bits(centres.length / 3).length !== this.kept.length) return false;
    this.centres = centres;
    return true;
  }

  // `joined`: part of the last step, like the moments of one stroke.
  change(part: Partial<EditState>, joined = false) {
    if (!joined) this.past.push(this.now);
    this.future = [];
    while (this.past.length > 1 && this.past.length * 2 * this.kept.length > most_bytes) this.past.shift();
    this.go({ ...this.now, ...part });
  }
  // Stands ready to be done again.
  offer(state: EditState) {
    this.future = [state];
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
    this.change({ deleted: either(deleted, selected), selected: this.none });
  }
  // All others that can be seen are deleted.
  keep_selected() {
    const { deleted, selected } = this.now;
    this.change({ deleted: either(deleted, without(this.kept, selected)), selected: this.none });
  }

  // The crop goes with the model. A box can't be turned: what it has cut off is deleted then.
  place(placement: Placement, joined = false) {
    const { crop, deleted } = this.now;
    const before = this.now.placement;
    if (!crop) return this.change({ placement }, joined);
    if (crop.kind === 'box' && String(placement.rotation) !== String(before.rotation)) {
      const cut_off = without(all_bits(this.centres.length / 3), kept_splats(this.centres, this.none, crop, before));
      return this.change({ placement, crop: null, deleted: either(deleted, cut_off) }, joined);
    }
    const way = placing(placement).mul(placing(before).invert());
    const { x, y, z } = way.transformPoint(new Vec3(crop.center));
    const grown = placement.scale / before.scale;
    const moved: Crop =
      crop.kind === 'sphere'
        ? { ...crop, center: [x, y, z], radius: crop.radius * grown }
        : { ...crop, center: [x, y, z], size: crop.size.map((edge) => edge * grown) as Triple };
    this.change({ placement, crop: moved }, joined);
  }

  private go(next: EditState) {
    const before = this.now;
    this.now = next;
    const parts = ['deleted', 'tidied', 'crop', 'placement'] as const;
    if (parts.some((part) => next[part] !== before[part])) this.kept = this.find_kept();
    this.on_change(before);
  }
  private find_kept() {
    const { crop, placement } = this.now;
    return kept_splats(this.centres, either(all_deleted(this.now), this.nowhere), crop, placement);
  }
}

export function all_deleted({ deleted, tidied }: Pick<EditState, 'deleted' | 'tidied'>): Bits {
  return tidied ? either(deleted, tidied.floaters) : deleted;
}

function at_infinity(centres: Float32Array): Bits {
  const found = no_bits(centres.length / 3);
  for (let i = 0; i < centres.length; ++i) if (!Number.isFinite(centres[i]!)) found[Math.floor(i / 3) >> 3]! |= 1 << (Math.floor(i / 3) & 7);
  return found;
}
