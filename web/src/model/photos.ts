// Where photos were taken and how they look, in the coordinates of the model's file.
import { Vec3, type Mat4 } from 'playcanvas';
import type { Camera } from './camera';
import type { Triple } from './place';

export interface Photo {
  position: Triple;
  forward: Triple;
}

// At a place in the same coordinates.
export function looks_at({ position, forward }: Photo, place: Vec3): boolean {
  const way = place.clone().sub(new Vec3(position));
  return way.dot(new Vec3(forward)) > 0.8 * way.length();
}

// Who photographs something sees it: before it there is nothing but what else the photos show. For the
// graphics card.
export interface Air {
  depth: number; // how far it reaches from the eye, in the viewer's world
  photos: Float32Array; // four places, each with how much it counts
  views: Float32Array; // four directions, each with the cosine of how far aside the photo shows something
}

// Known from the photos that were taken nearest to the eye. Not where most look elsewhere, as in a room.
export function find_air(photos: Photo[], to_file: Mat4, { position, target, distance, half_height }: Camera): Air | null {
  const [eye, subject] = [to_file.transformPoint(position), to_file.transformPoint(target)];
  const near = photos.filter((photo) => looks_at(photo, subject)).map((photo) => ({ ...photo, away: eye.distance(new Vec3(photo.position)) }));
  if (near.length < Math.max(1, photos.length / 2)) return null;
  near.sort((a, b) => a.away - b.away);
  // The fifth counts nothing, so that none comes or goes at once.
  const least = 1 / (near[4]?.away ?? Infinity);
  const counts = near.slice(0, 4).map(({ away }) => (1 / Math.max(away, 1e-9) - least) ** 2 + 1e-9);
  const all = counts.reduce((sum, count) => sum + count, 0);
  const edge = Math.cos(Math.atan(1.25 * half_height));
  const air: Air = { depth: 0.85 * distance, photos: new Float32Array(16), views: new Float32Array(16) };
  counts.forEach((count, i) => {
    air.photos.set([...near[i]!.position, count / all], 4 * i);
    air.views.set([...near[i]!.forward, edge], 4 * i);
  });
  return air;
}
