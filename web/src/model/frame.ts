// How much of a model is seen in pictures of different shapes: in the window, on exported pages, in videos.
//
// All of them show what the window shows. Upright ones have less room from left to right: a model that the window
// shows whole is whole in them, too. Where it goes on beyond the picture, they are filled with what is looked at,
// as upright photos are: above and below there is what no photo shows.
import { Vec3, type Quat } from 'playcanvas';
import type { Bits } from './bits';
import type { Camera } from './camera';
import { find_extent, sample } from './extent';
import { find_aim, sights } from './photos';
import { placing } from './place';
import type { Stage } from './stage';

const margin = 1.06;
const usual = 1.6; // the shape of the window, where views are chosen
const narrowest = 0.45; // pictures that are narrower would be distorted above and below
const most_widened = 1.5; // where the model goes on

// A picture's width, in parts of its height.
export const shape_of = ({ clientWidth, clientHeight }: HTMLCanvasElement) => clientWidth / clientHeight || 1;

export interface Framing {
  middle: Vec3; // of what is looked at
  farther(turn: Quat): number; // how much the eye has to be, when it has turned so about the middle
}

// Prepares the camera for pictures of this shape. Of captures, something always lies beyond the picture, unless
// it was cut away.
export function frame(stage: Stage, kept: Bits, shape: number): Framing {
  const { camera, centres, placement, photos } = stage;
  camera.widen = 1;
  const world = placing(placement);
  const all = sample(centres, kept, world);
  const before_eye = in_picture(all, camera);
  const seen = before_eye.filter(({ x, y }) => Math.abs(x) <= usual && Math.abs(y) <= 1);
  if (seen.length === 0) return { middle: camera.target, farther: () => 1 };
  const is_whole = seen.length >= (photos.length > 0 ? 1 : 0.98) * all.length;
  // What the photographers looked at, if that is what the user looks at, and not cut away.
  const { target, distance, half_height } = camera;
  const is_meant = (place: Vec3) =>
    in_picture([place], camera).some(({ x, y, z }) => {
      const around = all.filter((each) => each.distance(place) < z * half_height);
      return Math.hypot(x, y) < 0.6 && around.length > 0.01 * all.length;
    });
  const aims = is_whole ? [] : [find_aim(sights(photos, world), target, distance), target];
  const middle = aims.find(is_meant) ?? find_middle(seen, camera);

  const aside = seen.map(({ x }) => Math.abs(x));
  if (!is_whole) {
    // As wide as something even would be that is so far to the side on average. Not where that shows emptiness.
    const wide = Math.min(usual, (2 * aside.reduce((sum, x) => sum + x, 0)) / aside.length);
    const high = part_of(before_eye.filter(({ x }) => Math.abs(x) <= shape).map(({ y }) => Math.abs(y)), 0.98) ?? 1;
    camera.widen = Math.max(1, Math.min(wide / shape, high, most_widened));
    return { middle, farther: () => 1 };
  }
  camera.widen = Math.max(1, (margin * part_of(aside, 0.995)!) / Math.max(shape, narrowest));
  const { places } = find_subject(stage, kept);
  const from = camera.position.clone().sub(middle);
  const needs = (way: Vec3) => whole_from(places, camera, middle, way.clone().normalize(), shape);
  const enough = Math.max(from.length(), needs(from));
  return { middle, farther: (turn) => Math.max(1, needs(turn.transformVector(from)) / enough) };
}

const part_of = (values: number[], part: number) => values.sort((a, b) => a - b)[Math.floor(part * values.length)];

function find_middle(seen: Vec3[], camera: Camera): Vec3 {
  const [right, up, depth] = (['x', 'y', 'z'] as const).map((axis) => part_of(seen.map((place) => place[axis]), 0.5)!);
  const high = depth! * camera.half_height;
  return camera.view_matrix().invert().transformPoint(new Vec3(right! * high, up! * high, -depth!));
}

// To the right and up, in parts of half the picture's height, and how far away.
function in_picture(places: Vec3[], camera: Camera): Vec3[] {
  const to_eye = camera.view_matrix();
  return places.flatMap((place) => {
    const { x, y, z } = to_eye.transformPoint(place);
    const high = -z * camera.half_height;
    return z < 0 ? [new Vec3(x / high, y / high, -z)] : [];
  });
}

// The distance from which all of them are seen.
export function whole_from(places: Vec3[], camera: Camera, target: Vec3, back: Vec3, shape: number): number {
  const right = new Vec3().cross(Math.abs(back.y) < 0.999 ? Vec3.UP : Vec3.FORWARD, back).normalize();
  const up = new Vec3().cross(back, right);
  const high = camera.half_height;
  const way = new Vec3();
  let most = 0;
  for (const place of places) {
    way.sub2(place, target);
    most = Math.max(most, way.dot(back) + Math.max(Math.abs(way.dot(up)), Math.abs(way.dot(right)) / shape) / high);
  }
  return margin * most;
}

// Places all over the model, up to its very ends: a tower's top has few splats. What floats about farther
// away isn't meant.
export function find_subject({ centres, placement }: Pick<Stage, 'centres' | 'placement'>, kept: Bits) {
  const world = placing(placement);
  const most = find_extent(centres, kept, world);
  const { low, high } = find_extent(centres, kept, world, 0.001);
  const around = most.high.clone().sub(most.low).mulScalar(0.5);
  low.max(most.low.sub(around));
  high.min(most.high.add(around));
  const is_near = (place: Vec3) => (['x', 'y', 'z'] as const).every((axis) => place[axis] >= low[axis] && place[axis] <= high[axis]);
  return { places: sample(centres, kept, world).filter(is_near), middle: low.clone().add(high).mulScalar(0.5) };
}
