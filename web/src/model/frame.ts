// How much of a model is seen in pictures of different shapes: in the window, on exported pages, in videos.
//
// What is seen whole in one picture is whole in every other: the eye steps back as far as that takes. Where
// the model goes on beyond the picture, there may be a wall behind the eye. It stays where it is, and sees
// as much from left to right in an upright picture as from bottom to top in others.
import { Vec3 } from 'playcanvas';
import type { Bits } from './bits';
import type { Camera } from './camera';
import { find_extent, sample } from './extent';
import { placing } from './place';
import type { Stage } from './stage';

const margin = 1.06;
const usual = 1.6; // the shape of the window, where views are chosen
const narrowest = 0.45; // pictures that are narrower would be distorted above and below

// How far from its target the eye has to be when it lies in this direction from it.
export type Away = (back: Vec3) => number;

// A picture's width, in parts of its height.
export const shape_of = ({ clientWidth, clientHeight }: HTMLCanvasElement) => clientWidth / clientHeight || 1;

// Prepares the camera for pictures of this shape.
export function frame(stage: Stage, kept: Bits, shape: number): Away {
  const { camera } = stage;
  const { target, distance } = camera;
  const { places } = find_subject(stage, kept);
  camera.widen = 1;
  const needed = distances(places, camera, target, camera.rotation.transformVector(Vec3.BACK), Math.max(shape, usual));
  const beyond = needed.filter((needs) => needs > distance).length;
  if (beyond <= 0.02 * needed.length) return (back) => Math.max(distance, whole_from(places, camera, target, back, shape));
  camera.widen = 1 / Math.min(1, Math.max(shape, narrowest));
  return () => distance;
}

// The distance from which all of them are seen.
export function whole_from(places: Vec3[], camera: Camera, target: Vec3, back: Vec3, shape: number): number {
  return margin * distances(places, camera, target, back, shape).reduce((most, needs) => Math.max(most, needs), 0);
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

function distances(places: Vec3[], camera: Camera, target: Vec3, back: Vec3, shape: number): Float64Array {
  const right = new Vec3().cross(Math.abs(back.y) < 0.999 ? Vec3.UP : Vec3.FORWARD, back).normalize();
  const up = new Vec3().cross(back, right);
  const high = camera.half_height;
  const way = new Vec3();
  return Float64Array.from(places, (place) => {
    way.sub2(place, target);
    return way.dot(back) + Math.max(Math.abs(way.dot(up)), Math.abs(way.dot(right)) / shape) / high;
  });
}
