// A smooth way round what is looked at, for videos and for pages that play. It begins and ends with the view
// that is seen now, and leads the eye along where photos were taken. Where nobody knows any, it keeps out of
// what stands about.
import { Quat, Vec3 } from 'playcanvas';
import type { Bits } from './bits';
import { sample } from './extent';
import { frame, shape_of } from './frame';
import { looks_at } from './photos';
import { placing } from './place';
import type { Stage } from './stage';
import { find_way } from './way';

export const tour_seconds = 15;

export const film_sizes = {
  portrait: { width: 1080, height: 1920 },
  landscape: { width: 1920, height: 1080 },
};

const between_photos = 40; // degrees at most, if they show the same
const step = 5; // degrees, where there are no photos

// Leads the camera to any part of the way, 0 to 1, and with null back to the view that was seen before. It
// is there with its next update, like after any movement.
export type Tour = (part: number | null) => void;

// For pictures of this shape.
export function plan_tour(stage: Stage, kept: Bits, shape = shape_of(stage.canvas)): Tour {
  const { camera, centres, placement, photos, clears_air } = stage;
  camera.look_from(null);
  camera.update(0);
  const { target, widen, distance } = camera;
  const seen_from = camera.position.clone();
  const eye = seen_from.clone();
  // From straight above nobody could tell which way it turns.
  if (eye.y - target.y > 0.9999 * distance) eye.add(camera.rotation.transformVector(Vec3.DOWN).mulScalar(0.02 * distance));
  const { middle, farther } = frame(stage, kept, shape);
  const from = eye.clone().sub(middle);

  const world = placing(placement);
  const stood: Vec3[] = []; // where others stood who looked at it, as seen from its middle
  const looked: Vec3[] = []; // where others looked who stood here
  const middle_in_file = world.clone().invert().transformPoint(middle);
  for (const photo of photos) {
    const place = world.transformPoint(new Vec3(photo.position));
    if (looks_at(photo, middle_in_file)) stood.push(place.clone().sub(middle));
    if (place.distance(eye) < 0.3 * distance) looked.push(world.transformVector(new Vec3(photo.forward)).normalize().mulScalar(distance));
  }
  const round = photos.length
    ? find_way(from, stood, between_photos)
    : find_way(from, find_empty(sample(centres, kept, world), middle, from), step);
  const about = find_way(target.clone().sub(eye), looked, between_photos);
  // Who photographs a room stands in it.
  const [way, centre] = about.reach > 2 * round.reach ? [about, eye] : [round, middle];

  return (part) => {
    stage.clears_air = part !== null || clears_air;
    if (part === null) {
      camera.widen = widen;
      return camera.look(seen_from, target);
    }
    const { turn, scale } = way.at(part);
    const moved = (place: Vec3) => turn.transformVector(place.clone().sub(centre)).mulScalar(scale * farther(turn)).add(centre);
    camera.look(moved(eye), moved(target));
  };
}

// Where the eye can be as high and as far away: where nothing is.
function find_empty(places: Vec3[], middle: Vec3, from: Vec3): Vec3[] {
  const near = 0.1 * from.length();
  const around = Array.from({ length: 360 / step }, (_, i) => new Quat().setFromAxisAngle(Vec3.UP, i * step).transformVector(from));
  return around.filter((way) => {
    const eye = way.clone().add(middle);
    return places.filter((place) => place.distance(eye) < near).length <= places.length / 2000;
  });
}
