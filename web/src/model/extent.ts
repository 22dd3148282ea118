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

// A photo is rarely taken quite level, but most places have a floor: many splats at one height. Looks
// for the direction in which that is so, not too far from the photo's own up.
export function find_up(centres: Float32Array, kept: Bits, to_world: Mat4, photo_up: Vec3): Vec3 {
  const places = sample(centres, kept, to_world);
  const { middle, size } = find_extent(centres, kept, to_world, 0.05);
  const near = places.filter((place) => place.distance(middle) < size).map((place) => place.sub(middle));
  const layers = new Float64Array(200);
  const flatness = (up: Vec3) => {
    layers.fill(0);
    for (const place of near) {
      const layer = (place.dot(up) / size + 1) * 0.5 * (layers.length - 1);
      ++layers[Math.floor(layer)]!;
    }
    return layers.reduce((sum, count) => sum + count * count, 0);
  };

  let best = photo_up.clone().normalize();
  const start = best.clone();
  let most = flatness(best);
  const seen = [most];
  for (let step = 40; step > 0.2; step /= 2) {
    const centre = best.clone();
    const side = new Vec3().cross(centre, Math.abs(centre.x) < 0.7 ? Vec3.RIGHT : Vec3.BACK).normalize();
    const other = new Vec3().cross(centre, side);
    for (const tilt of [step / 3, (2 * step) / 3, step]) {
      for (let turn = 0; turn < 360; turn += 30) {
        const [t, a] = [Math.tan((tilt * Math.PI) / 180), (turn * Math.PI) / 180];
        const up = centre.clone().add(side.clone().mulScalar(t * Math.cos(a))).add(other.clone().mulScalar(t * Math.sin(a)));
        up.normalize();
        if (up.dot(start) < Math.cos((45 * Math.PI) / 180)) continue;
        const found = flatness(up);
        if (step === 40) seen.push(found);
        if (found > most) [best, most] = [up, found];
      }
    }
  }
  // Without a floor all directions are about as good.
  const usual = seen.sort((a, b) => a - b)[seen.length >> 1]!;
  return most > 1.5 * usual ? best : start;
}
