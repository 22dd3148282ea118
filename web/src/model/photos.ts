// What the places tell where photos were taken.
import { Vec3, type Mat4 } from 'playcanvas';
import type { Triple } from './place';

// In the coordinates of the model's file.
export interface Photo {
  position: Triple;
  forward: Triple;
}

export interface Sight {
  eye: Vec3;
  ahead: Vec3; // of length 1
}

export const sights = (photos: Photo[], to_world: Mat4): Sight[] =>
  photos.map(({ position, forward }) => ({
    eye: to_world.transformPoint(new Vec3(position)),
    ahead: to_world.transformVector(new Vec3(forward)).normalize(),
  }));

export function looks_at({ eye, ahead }: Sight, place: Vec3): boolean {
  const way = place.clone().sub(eye);
  return way.dot(ahead) > 0.8 * way.length();
}

// What the photographers looked at who looked about there: where most of the photos' middles meet.
export function find_aim(photos: Sight[], there: Vec3, distance: number): Vec3 {
  let aim = there;
  for (let round = 0; round < 50; ++round) {
    const sum = new Vec3();
    let all = 0;
    for (const { eye, ahead } of photos) {
      const nearest = ahead.clone().mulScalar(Math.max(0, aim.clone().sub(eye).dot(ahead))).add(eye);
      const weight = (1 + (nearest.distance(aim) / (0.2 * distance)) ** 2) ** -2;
      sum.add(nearest.mulScalar(weight));
      all += weight;
    }
    if (all > 0) aim = sum.mulScalar(1 / all);
  }
  return aim;
}

// Who photographs something sees it: before it there is nothing but what else the photo shows.
export interface ClearSight extends Sight {
  front: number; // how far away that begins which fills the photo's middle
}

// Of what most photos show. In a room they look elsewhere, and there may be a chair beside each.
export function find_clear_sights(photos: Sight[], places: Vec3[], subject: Vec3, half_height: number): ClearSight[] {
  if (photos.filter((photo) => looks_at(photo, subject)).length < photos.length / 2) return [];
  const some = places.filter((_, i) => i % 5 === 0);
  const way = new Vec3();
  return photos.flatMap(({ eye, ahead }) => {
    const depths: number[] = [];
    for (const place of some) {
      const depth = way.sub2(place, eye).dot(ahead);
      if (depth > 0 && way.lengthSq() < depth * depth * (1 + (0.3 * half_height) ** 2)) depths.push(depth);
    }
    const front = depths.sort((a, b) => a - b)[depths.length >> 2];
    return front ? [{ eye, ahead, front: 0.85 * front }] : [];
  });
}

// For the graphics card: those that were taken nearest to the eye.
export interface Air {
  places: Float32Array; // of four photos, and how much each counts
  views: Float32Array; // where they look, and how far away that begins which they show
  edge: number; // the cosine of how far aside they show something
}

export function find_air(photos: ClearSight[], from: Vec3, half_height: number): Air | null {
  if (photos.length === 0) return null;
  const near = photos.map((photo) => ({ ...photo, away: from.distance(photo.eye) })).sort((a, b) => a.away - b.away);
  // The fifth counts nothing, so that none comes or goes at once.
  const least = 1 / (near[4]?.away ?? Infinity);
  const counts = near.slice(0, 4).map(({ away }) => (1 / Math.max(away, 1e-9) - least) ** 2 + 1e-9);
  const all = counts.reduce((sum, count) => sum + count, 0);
  const air: Air = { places: new Float32Array(16), views: new Float32Array(16), edge: Math.cos(Math.atan(1.4 * half_height)) };
  counts.forEach((count, i) => {
    const { eye, ahead, front } = near[i]!;
    air.places.set([...eye.toArray(), count / all], 4 * i);
    air.views.set([...ahead.toArray(), front], 4 * i);
  });
  return air;
}
