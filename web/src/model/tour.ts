// A smooth way round what is looked at, for videos and for pages that play. It begins and ends with the view
// that is seen now, and leads the eye along where photos were taken. Where nobody knows any, it keeps out of
// what stands about.
import { Mat4, Quat, Vec3 } from 'playcanvas';
import type { Bits } from './bits';
import { sample } from './extent';
import { frame, shape_of } from './frame';
import { find_clear_sights, looks_at, sights } from './photos';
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
  const { camera, centres, placement, photos, clear_sights } = stage;
  camera.look_from(null);
  camera.update(0);
  const { position, target, widen, distance } = camera;
  const [seen_from, eye] = [position.clone(), position.clone()];
  // From straight above nobody could tell which way it turns.
  if (eye.y - target.y > 0.9999 * distance) eye.add(camera.rotation.transformVector(Vec3.DOWN).mulScalar(0.02 * distance));
  const ahead = target.clone().sub(eye).normalize();
  const { middle, farther } = frame(stage, kept, shape);
  const from = eye.clone().sub(middle);
  ahead.mulScalar(-ahead.dot(from)); // as far away as the middle: whoever takes hold there turns about that
  const right = camera.rotation.transformVector(Vec3.RIGHT);
  if (shape < 1) ahead.sub(right.mulScalar(right.dot(from))); // there is no room beside it

  const world = placing(placement);
  const to_file = world.clone().invert();
  const clear = find_clear_sights(sights(photos, Mat4.IDENTITY), sample(centres, kept, Mat4.IDENTITY), to_file.transformPoint(middle), camera.half_height / camera.widen);
  const all = sights(photos, world);
  // Where others stood who looked at it, and where others looked who stood here.
  const stood = all.filter((photo) => looks_at(photo, middle)).map((photo) => photo.eye.clone().sub(middle));
  const looked = all.filter((photo) => photo.eye.distance(eye) < 0.3 * distance).map((photo) => photo.ahead.mulScalar(ahead.length()));
  const round = photos.length > 0
    ? find_way(from, stood, between_photos)
    : find_way(from, find_empty(sample(centres, kept, world), middle, from), step);
  const about = find_way(ahead, looked, between_photos);
  // Who photographs a room stands in it.
  const [way, centre] = about.reach > 2 * round.reach ? [about, eye] : [round, middle];

  return (part) => {
    stage.clear_sights = part === null ? clear_sights : clear;
    if (part === null) {
      camera.widen = widen;
      return camera.look(seen_from, target);
    }
    const { turn, scale } = way.at(part);
    const moved = (place: Vec3) => turn.transformVector(place.clone().sub(centre)).mulScalar(scale * farther(turn)).add(centre);
    const to = moved(eye);
    camera.look(to, turn.transformVector(ahead).mulScalar(scale * farther(turn)).add(to));
  };
}

// Where the eye can be, as high and as far away, with no more before it than now.
function find_empty(places: Vec3[], middle: Vec3, from: Vec3): Vec3[] {
  const distance = from.length();
  const ways = places.map((place) => place.clone().sub(middle));
  const before = (eye: Vec3) => {
    const back = eye.clone().normalize();
    return ways.filter((way) => {
      const depth = distance - way.dot(back);
      if (depth > 0.6 * distance || depth < -0.1 * distance) return false;
      return way.lengthSq() - (distance - depth) ** 2 < (0.1 * distance + 0.3 * Math.max(0, depth)) ** 2;
    }).length;
  };
  const most = before(from) + places.length / 1000;
  const around = Array.from({ length: 360 / step }, (_, i) => new Quat().setFromAxisAngle(Vec3.UP, i * step).transformVector(from));
  return around.filter((eye) => before(eye) <= most);
}
