// Finds some thousand rows that stand for all: the harmonics of a model's splats are much alike.
//
// The rows are cut in two again and again, across the direction in which they differ most. Comparing
// every row with every entry would take minutes and hardly be better.

import type { Tell } from './splats';

export interface Palette {
  entries: Float32Array; // `width` values each
  labels: Uint16Array; // the entry of each row
}

// Two bytes tell the entries apart. Small models have fewer, or the palette would be most of their file.
export const entries_for = (splats: number) => Math.min(65536, 2 ** Math.floor(Math.log2(Math.max(splats, 2048)) - 1));

interface Variety {
  across: Float32Array; // the direction in which rows differ most
  middle: number; // where their mean lies along it
  spread: number;
}

const looked_at = 128; // rows that tell how all differ

export function make_palette(rows: Int16Array, width: number, most: number, tell: Tell): Palette {
  const count = rows.length / width;
  const members = new Uint32Array(count).map((_, i) => i);
  const labels = new Uint16Array(count);
  const entries = new Float32Array(Math.min(most, count) * width);
  let found = 0;

  function measure(from: number, to: number): Variety {
    const step = Math.max(1, (to - from) / looked_at);
    const mean = new Float32Array(width);
    let seen = 0;
    for (let i = from; i < to; i += step, ++seen) {
      const row = members[Math.floor(i)]! * width;
      for (let k = 0; k < width; ++k) mean[k]! += rows[row + k]!;
    }
    for (let k = 0; k < width; ++k) mean[k]! /= seen;

    // Two steps of the power method, from any row that isn't the mean.
    const first = members[from]! * width;
    let across = mean.map((value, k) => rows[first + k]! - value + (k % 2 ? 1 : -1));
    let spread = 0;
    for (let round = 0; round < 2; ++round) {
      const next = new Float32Array(width);
      for (let i = from; i < to; i += step) {
        const row = members[Math.floor(i)]! * width;
        let along = 0;
        for (let k = 0; k < width; ++k) along += (rows[row + k]! - mean[k]!) * across[k]!;
        for (let k = 0; k < width; ++k) next[k]! += (rows[row + k]! - mean[k]!) * along;
      }
      const length = Math.sqrt(next.reduce((sum, value) => sum + value * value, 0)) || 1;
      spread = (length / seen) * (to - from);
      across = next.map((value) => value / length);
    }
    return { across, middle: mean.reduce((sum, value, k) => sum + value * across[k]!, 0), spread };
  }

  // Finds up to `share` entries for the members from `from` to `to`, which are no fewer.
  function cut(from: number, to: number, share: number, { across, middle, spread }: Variety) {
    if (share === 1 || to - from === 1 || spread < 1) return add_entry(from, to);
    let [left, right] = [from, to];
    while (left < right) {
      const row = members[left]! * width;
      let along = -middle;
      for (let k = 0; k < width; ++k) along += rows[row + k]! * across[k]!;
      if (along < 0) ++left;
      else [members[left], members[right]] = [members[--right]!, members[left]!];
    }
    if (left === from || left === to) return add_entry(from, to);
    const [below, above] = [measure(from, left), measure(left, to)];
    const part = Math.round((share * below.spread) / (below.spread + above.spread || 1));
    // Nobody has more entries than splats, or the others would lack them.
    const part_below = Math.min(Math.max(part, 1, share - (to - left)), share - 1, left - from);
    cut(from, left, part_below, below);
    cut(left, to, share - part_below, above);
  }

  function add_entry(from: number, to: number) {
    for (let i = from; i < to; ++i) {
      const row = members[i]! * width;
      for (let k = 0; k < width; ++k) entries[found * width + k]! += rows[row + k]! / (to - from);
      labels[members[i]!] = found;
    }
    if (++found % 1024 === 0) tell(to / count);
  }

  cut(0, count, Math.min(most, count), measure(0, count));
  return { entries: entries.subarray(0, found * width), labels };
}
