// From where a model is seen best when nobody knows its photos: with all that is dense and solid in the
// picture, nothing before it, and as its photographers saw it. They are known by the splats, which training
// makes as fine as the photos show them: the farther away somebody stood, the larger.
import { Vec3, type Mat4 } from 'playcanvas';
import { has_bit, type Bits } from './bits';
import { sizes, type PackedSplats } from './pack';

// Some splats from all over the model, without those that are thin as air.
export interface Solids {
  numbers: number[];
  sizes: number[]; // logarithms
}

export function find_solids({ count, form }: PackedSplats): Solids {
  const solids: Solids = { numbers: [], sizes: [] };
  const every = Math.ceil(count / 12_000);
  for (let i = 0; i < count; i += every) {
    if (form[4 * i + 3]! >>> 16 < 0.2 * 65535) continue;
    const edges = [form[4 * i]! & 65535, form[4 * i]! >>> 16, form[4 * i + 1]! & 65535].sort((a, b) => a - b);
    solids.numbers.push(i);
    solids.sizes.push(sizes.from + (edges[1]! / 65535) * sizes.range);
  }
  return solids;
}

export interface Vantage {
  from: Vec3;
  to: Vec3;
}

// The viewer's world is upright. `high` is half of what is seen from bottom to top at a distance of 1. Null
// for models of hardly any splats.
export function find_vantage({ numbers, sizes }: Solids, centres: Float32Array, kept: Bits, world: Mat4, high: number): Vantage | null {
  const seen = numbers.flatMap((number, i) => {
    const place = world.transformPoint(new Vec3([...centres.subarray(3 * number, 3 * number + 3)]));
    return has_bit(kept, number) && Number.isFinite(place.x + place.y + place.z) ? [{ place, size: sizes[i]! }] : [];
  });
  if (seen.length < 100) return null;
  const places = seen.map(({ place }) => place);
  const subject = find_dense(places);
  const some = seen.filter((_, i) => i % 3 === 0);
  return look_around(places, subject, find_photographers(some, subject, 0)) ??
    look_at(places, subject, find_photographers(some, subject, 0.75 * subject.size), high);
}

interface Box {
  middle: Vec3;
  half: Vec3;
  size: number; // the longest edge
}

const axes = ['x', 'y', 'z'] as const;

// What holds seven of ten splats along each axis, and is as small as that can be.
function find_dense(places: Vec3[]): Box {
  const [middle, half] = [new Vec3(), new Vec3()];
  for (const axis of axes) {
    const along = Float64Array.from(places, (place) => place[axis]).sort();
    const held = Math.floor(0.7 * along.length);
    let at = 0;
    for (let i = 0; i + held < along.length; ++i) if (along[i + held]! - along[i]! < along[at + held]! - along[at]!) at = i;
    middle[axis] = (along[at]! + along[at + held]!) / 2;
    half[axis] = Math.max((along[at + held]! - along[at]!) / 2, 1e-6);
  }
  return { middle, half, size: 2 * Math.max(half.x, half.y, half.z) };
}

interface Photographers {
  place: Vec3;
  sure: number; // 0 to 1: how well the sizes of splats follow from their distance to it
}

// At least so far from the middle.
function find_photographers(seen: { place: Vec3; size: number }[], { middle, half, size }: Box, least: number): Photographers {
  const lowest = middle.y - half.y / 2; // nobody looks from under the floor
  const agreement = (eye: Vec3) => {
    const away = eye.distance(middle);
    if (eye.y < lowest || away < least || away > 3 * size) return -1;
    let [n, a, b, aa, bb, ab] = [0, 0, 0, 0, 0, 0];
    for (const { place, size } of seen) {
      const far = Math.log(eye.distance(place) + 1e-9);
      [n, a, b, aa, bb, ab] = [n + 1, a + far, b + size, aa + far * far, bb + size * size, ab + far * size];
    }
    return (n * ab - a * b) / Math.sqrt((n * aa - a * a) * (n * bb - b * b)) || 0;
  };
  let best: Photographers = { place: middle, sure: -1 };
  const tried = (x: number, y: number, z: number, from: Vec3, step: number) => {
    const place = new Vec3(x, y, z).mulScalar(step).add(from);
    const sure = agreement(place);
    if (sure > best.sure) best = { place, sure };
  };
  for (let x = -3; x <= 3; ++x) for (let y = -3; y <= 3; ++y) for (let z = -3; z <= 3; ++z) tried(x, y, z, middle, size / 2);
  for (let step = size / 4; step > size / 50; ) {
    const { place } = best;
    for (const way of [-1, 1]) {
      tried(way, 0, 0, place, step);
      tried(0, way, 0, place, step);
      tried(0, 0, way, place, step);
    }
    if (best.place === place) step /= 2;
  }
  return best;
}

// Who has photographed a room stood in it: the eye stays there and looks to where most is. A room ends at its
// walls; what is hollow and was seen from all around stands among other things.
function look_around(places: Vec3[], { middle, half, size }: Box, { place: from, sure }: Photographers): Vantage | null {
  const is_within = axes.every((axis) => Math.abs(from[axis] - middle[axis]) < 0.7 * half[axis]);
  const away = Float64Array.from(places, (place) => place.distance(from)).sort();
  const part = (share: number) => away[Math.floor(share * away.length)]!;
  if (sure < 0.4 || !is_within || part(0.01) < 0.15 * size || part(0.8) > 2 * part(0.5)) return null;
  const ways = places.map((place) => place.clone().sub(from).normalize());
  let [to, most] = [from, -1];
  for (let turn = 0; turn < 360; turn += 15) {
    const forward = direction(turn, 0);
    const ahead = ways.filter((way) => way.dot(forward) > 0.85).length;
    if (ahead > most) [to, most] = [forward.mulScalar(size / 2).add(from), ahead];
  }
  return { from, to };
}

function direction(turn: number, height: number) {
  const [t, h] = [(turn * Math.PI) / 180, (height * Math.PI) / 180];
  return new Vec3(Math.sin(t) * Math.cos(h), Math.sin(h), Math.cos(t) * Math.cos(h));
}

const [columns, rows] = [24, 16]; // of a small picture, which tells what hides what

function look_at(places: Vec3[], { middle, half }: Box, { place, sure }: Photographers, high: number): Vantage {
  const their_side = place.clone().sub(middle).normalize();
  // Not from below, nor from straight above.
  const there = new Vec3(their_side.x, 0, their_side.z - 1e-6);
  there.y = Math.max(0, Math.min(their_side.y, 2.5 * there.length()));
  const others = [5, 15, 30, 50, 70].flatMap((height) => Array.from({ length: 24 }, (_, i) => direction(15 * i, height)));
  const is_subject = places.map((place) => axes.every((axis) => Math.abs(place[axis] - middle[axis]) <= 1.05 * half[axis]));
  const wide = (high * columns) / rows;
  const [way, nearest] = [new Vec3(), new Float64Array(columns * rows)];
  const cells = new Int32Array(places.length);
  const depths = new Float64Array(places.length);
  let [from, best] = [middle, -Infinity];
  for (const back of [there.normalize(), ...others]) {
    const right = new Vec3().cross(Vec3.UP, back).normalize();
    const up = new Vec3().cross(back, right);
    const reach = (edge: Vec3) => Math.abs(edge.x) * half.x + Math.abs(edge.y) * half.y + Math.abs(edge.z) * half.z;
    const distance = 1.2 * (reach(back) + Math.max(reach(up) / high, reach(right) / wide));
    const eye = back.clone().mulScalar(distance).add(middle);

    nearest.fill(Infinity);
    places.forEach((place, i) => {
      const depth = (depths[i] = -way.sub2(place, eye).dot(back));
      const column = Math.floor((way.dot(right) / depth / wide + 1) * 0.5 * columns);
      const row = Math.floor((way.dot(up) / depth / high + 1) * 0.5 * rows);
      const is_in = depth > 0.02 * distance && column >= 0 && column < columns && row >= 0 && row < rows;
      const cell = (cells[i] = is_in ? row * columns + column : -1);
      if (is_in && !is_subject[i]) nearest[cell] = Math.min(nearest[cell]!, depth);
    });
    let [all, free] = [0, 0];
    const covered = new Set<number>();
    cells.forEach((cell, i) => {
      if (cell < 0 || !is_subject[i]) return;
      ++all;
      covered.add(cell);
      if (depths[i]! <= nearest[cell]!) ++free;
    });
    const fills = covered.size / (columns * rows);
    const worth = (free / (all || 1)) * fills ** 0.3 - 2 * Math.max(0, sure) * (1 - back.dot(their_side));
    if (worth > best) [from, best] = [eye, worth];
  }
  return { from, to: middle };
}
