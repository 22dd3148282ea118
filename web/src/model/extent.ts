// How large a model is, and which way it stands. Both look at some thousand of its splats, and pass
// over the few that float far away.
import { Vec3, type Mat4 } from 'playcanvas';
import { count_bits, has_bit, type Bits } from './bits';

const looked_at = 20_000;

export function sample(centres: Float32Array, kept: Bits, to_world: Mat4): Vec3[] {
  const every = Math.ceil(count_bits(kept) / looked_at);
  const places: Vec3[] = [];
  for (let i = 0, seen = 0; 3 * i < centres.length; ++i) {
    if (!has_bit(kept, i) || seen++ % every !== 0) continue;
    const place = to_world.transformPoint(new Vec3(centres[3 * i]!, centres[3 * i + 1]!, centres[3 * i + 2]!));
    if (Number.isFinite(place.x + place.y + place.z)) places.push(place);
  }
  return places;
}

export interface Extent {
  low: Vec3;
  high: Vec3;
  middle: Vec3;
  size: number; // the longest edge
}

export function find_extent(centres: Float32Array, kept: Bits, to_world: Mat4, left_out = 0.02): Extent {
  const places = sample(centres, kept, to_world);
  const [low, high] = [new Vec3(), new Vec3()];
  for (const axis of ['x', 'y', 'z'] as const) {
    const along = Float64Array.from(places, (place) => place[axis]).sort();
    low[axis] = along[Math.floor(along.length * left_out)] ?? -1;
    high[axis] = along[Math.ceil(along.length * (1 - left_out)) - 1] ?? 1;
  }
  const edges = high.clone().sub(low);
  const middle = low.clone().add(high).mulScalar(0.5);
  return { low, high, middle, size: Math.max(edges.x, edges.y, edges.z, 1e-3) };
}

// How many of the model's splats lie in layers square to `up`: most where there is a floor, or a wall.
function find_flatness(centres: Float32Array, kept: Bits, to_world: Mat4): (up: Vec3) => number {
  const places = sample(centres, kept, to_world);
  const { middle, size } = find_extent(centres, kept, to_world, 0.05);
  const near = places.filter((place) => place.distance(middle) < size).map((place) => place.sub(middle));
  const layers = new Float64Array(200);
  return (up) => {
    layers.fill(0);
    for (const place of near) {
      const layer = (place.dot(up) / size + 1) * 0.5 * (layers.length - 1);
      ++layers[Math.floor(layer)]!;
    }
    return layers.reduce((sum, count) => sum + count * count, 0);
  };
}

// Directions all around this one, so many degrees away from it.
function around(centre: Vec3, tilt: number): Vec3[] {
  const side = new Vec3().cross(centre, Math.abs(centre.x) < 0.7 ? Vec3.RIGHT : Vec3.BACK).normalize();
  const other = new Vec3().cross(centre, side);
  const reach = Math.tan((tilt * Math.PI) / 180);
  return Array.from({ length: 12 }, (_, i) => {
    const turn = (i * Math.PI) / 6;
    const aside = side.clone().mulScalar(reach * Math.cos(turn)).add(other.clone().mulScalar(reach * Math.sin(turn)));
    return aside.add(centre).normalize();
  });
}

const middle_of = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!;
const cosine = (degrees: number) => Math.cos((degrees * Math.PI) / 180);

// Somebody says which way is up, and a floor may know it better by so many degrees. One that slopes more is
// no floor, and without any all directions about there are as good.
export function level(centres: Float32Array, kept: Bits, to_world: Mat4, up: Vec3, most: number): Vec3 {
  const flatness = find_flatness(centres, kept, to_world);
  const start = up.clone().normalize();
  let [best, flattest] = [start, flatness(start)];
  for (let step = most / 2; step > 0.1; step /= 2) {
    for (const near of [...around(best, step), ...around(best, 2 * step)]) {
      if (near.dot(start) < cosine(most)) continue;
      const found = flatness(near);
      if (found > flattest) [best, flattest] = [near, found];
    }
  }
  const beyond = around(start, 2 * most).map(flatness);
  return flattest > Math.max(1.5 * middle_of(beyond), ...beyond) ? best : start;
}

// The up of earlier versions, which took the flattest layer within 45 degrees for the floor.
export function find_earlier_up(centres: Float32Array, kept: Bits, to_world: Mat4, photo_up: Vec3): Vec3 {
  const flatness = find_flatness(centres, kept, to_world);
  let best = photo_up.clone().normalize();
  const start = best.clone();
  let most = flatness(best);
  const seen = [most];
  for (let step = 40; step > 0.2; step /= 2) {
    const centre = best;
    for (const up of [step / 3, (2 * step) / 3, step].flatMap((tilt) => around(centre, tilt))) {
      if (up.dot(start) < cosine(45)) continue;
      const found = flatness(up);
      if (step === 40) seen.push(found);
      if (found > most) [best, most] = [up, found];
    }
  }
  return most > 1.5 * middle_of(seen) ? best : start;
}
