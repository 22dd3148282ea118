// The part of a model that is kept: what lies in a box or a sphere, or outside of it. Measured where the
// viewer shows the placed model.
import { all_bits, has_bit, no_bits, without, type Bits } from './bits';
import { exact_placing, with_part, type Placement, type Triple } from './place';

export type Crop =
  | { kind: 'sphere'; center: Triple; radius: number; inverted: boolean }
  | { kind: 'box'; center: Triple; size: Triple; inverted: boolean }; // whole edges

// Which splats are left after the crop and the deletions: splat for splat those of an export.
export function kept_splats(centres: Float32Array, deleted: Bits, crop: Crop | null, placement: Placement): Bits {
  if (!crop) return without(all_bits(centres.length / 3), deleted);
  const place = exact_placing(placement);
  const [x, y, z] = crop.center;
  const [wide, high, deep] = crop.kind === 'box' ? crop.size.map((edge) => edge * 0.5) : [0, 0, 0];
  const reach = crop.kind === 'sphere' ? crop.radius * crop.radius : 0;
  const kept = no_bits(centres.length / 3);
  const at = new Float64Array(3);
  for (let i = 0; 3 * i < centres.length; ++i) {
    if (has_bit(deleted, i)) continue;
    place(centres[3 * i]!, centres[3 * i + 1]!, centres[3 * i + 2]!, at);
    const [dx, dy, dz] = [at[0]! - x, at[1]! - y, at[2]! - z];
    const inside =
      crop.kind === 'sphere'
        ? dx * dx + dy * dy + dz * dz <= reach
        : Math.abs(dx) <= wide! && Math.abs(dy) <= high! && Math.abs(dz) <= deep!;
    if (inside !== crop.inverted) kept[i >> 3]! |= 1 << (i & 7);
  }
  return kept;
}

// The other shape for the same place: as wide as the longest edge of the box, or the box around the sphere.
export function change_shape(crop: Crop, kind: Crop['kind']): Crop {
  if (crop.kind === kind) return crop;
  const { center, inverted } = crop;
  if (crop.kind === 'box') return { kind: 'sphere', center, radius: Math.max(...crop.size) / 2, inverted };
  return { kind: 'box', center, size: [2 * crop.radius, 2 * crop.radius, 2 * crop.radius], inverted };
}

export function shrunk(crop: Crop, factor: number): Crop {
  if (crop.kind === 'sphere') return { ...crop, radius: crop.radius * factor };
  return { ...crop, size: crop.size.map((edge) => edge * factor) as Triple };
}

const shortest = 1e-3;

// One side is dragged outward by so much; the side across stays. A sphere grows from its middle.
export function change_crop(crop: Crop, axis: number, sign: number, by: number): Crop {
  if (crop.kind === 'sphere') return { ...crop, radius: Math.max(shortest, crop.radius + by) };
  const edge = Math.max(shortest, crop.size[axis]! + by);
  const center = with_part(crop.center, axis, crop.center[axis]! + (sign * (edge - crop.size[axis]!)) / 2);
  return { ...crop, center, size: with_part(crop.size, axis, edge) };
}

export function edges_of({ center, size }: Crop & { kind: 'box' }): Triple[][] {
  const corner = (signs: number[]) => signs.map((sign, axis) => center[axis]! + (sign * size[axis]!) / 2) as Triple;
  const edges: Triple[][] = [];
  for (const axis of [0, 1, 2]) {
    for (const [a, b] of [[-1, -1], [-1, 1], [1, -1], [1, 1]]) {
      const [from, to] = [[a!, b!], [a!, b!]];
      from.splice(axis, 0, -1);
      to.splice(axis, 0, 1);
      edges.push([corner(from), corner(to)]);
    }
  }
  return edges;
}
