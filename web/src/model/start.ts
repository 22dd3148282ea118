// How a model stands, and with which view it begins: that of the photo which shows most of what the others
// show, or, where nobody knows the photos, from where it is seen best.
import { Quat, Vec3, type Mat4 } from 'playcanvas';
import { all_bits, type Bits } from './bits';
import { find_earlier_up, level, sample } from './extent';
import { find_subject, shape_of, whole_from } from './frame';
import { looks_at, sights } from './photos';
import { placing, unplaced, type Placement, type Triple } from './place';
import type { Stage } from './stage';
import { find_vantage, type Vantage } from './vantage';

// The camera of one of the photos, in the coordinates of the model's file.
export interface PhotoView {
  position: Triple;
  forward: Triple;
  up: Triple;
  fov: number;
}

// The turn by which a model stands upright. Those who held the cameras have known up nearly; where nobody knows
// them, it is mostly that of the first photo, which may look far down. All splats tell of the floor: what the user
// has cut out of them has none any more.
export function upright(centres: Float32Array, photographed: { up: Triple } | null): Placement {
  const world = placing(unplaced);
  const up = world.transformVector(new Vec3(photographed?.up ?? [0, -1, 0]));
  return standing(level(centres, all_bits(centres.length / 3), world, up, photographed ? 6 : 30));
}
function standing(up: Vec3): Placement {
  const { x, y, z } = new Quat().setFromDirections(up, Vec3.UP).getEulerAngles();
  return { ...unplaced, rotation: [x, y, z] };
}

const turn_of = ({ rotation }: Placement) => new Quat().setFromEulerAngles(...rotation);
const are_within = (degrees: number, a: Placement, b: Placement) =>
  Math.abs(turn_of(a).dot(turn_of(b))) > Math.cos((degrees * Math.PI) / 360);

// Earlier versions took a wall for the floor, and before that every photo for one of a camera that was held
// level. Models that they have laid askew lie so still, unless the user has changed it.
export function lies_by_mistake(now: Placement, first: Placement, centres: Float32Array, photo: PhotoView) {
  if (now.scale !== 1 || now.position.some((value) => value !== 0) || are_within(2, now, first)) return false;
  const world = placing(unplaced);
  return [0, 90, 180, 270].some((angle) => {
    const up = new Quat().setFromAxisAngle(new Vec3(photo.forward), angle).transformVector(new Vec3(photo.up));
    return are_within(0.5, now, standing(find_earlier_up(centres, all_bits(centres.length / 3), world, world.transformVector(up))));
  });
}

// Puts the eye where the photo was taken.
export function show_first(stage: Stage, kept: Bits, photo: PhotoView | null, smooth = false) {
  const { camera, centres, solids } = stage;
  const world = placing(stage.placement);
  camera.look_from(null);
  camera.fov = photo ? Math.min(65, Math.max(35, photo.fov)) : 50;
  const view = (photo && from_photo(photo, sample(centres, kept, world), world, camera.half_height)) ??
    find_vantage(solids, centres, kept, world, camera.half_height);
  if (!view) return show_all(stage, kept, smooth);
  // The front is the side from which it was photographed, along the axes of crop and placement.
  const back = view.from.clone().sub(view.to);
  camera.front = 90 * Math.round((2 * Math.atan2(back.x, back.z)) / Math.PI);
  camera.look(view.from, view.to, smooth);
  if (!smooth) camera.update(0);
  stage.draw();
}

// Null where nothing is left of what was in the middle of the photo.
function from_photo({ position, forward, up }: PhotoView, places: Vec3[], world: Mat4, half_height: number): Vantage | null {
  const from = world.transformPoint(new Vec3(position));
  const ahead = world.transformVector(new Vec3(forward)).normalize();
  const way = new Vec3();
  const depths: number[] = [];
  for (const place of places) {
    const depth = way.sub2(place, from).dot(ahead);
    const aside = Math.sqrt(Math.max(0, way.lengthSq() - depth * depth));
    if (depth > 0 && aside < 0.3 * half_height * depth) depths.push(depth);
  }
  if (depths.length === 0) return null;
  const depth = depths.sort((a, b) => a - b)[depths.length >> 2]!;
  const to = from.clone().add(ahead.clone().mulScalar(depth));
  // Straight from above, what was up in the photo is up in the window.
  if (Math.abs(ahead.y) > 0.97) {
    const above = world.transformVector(new Vec3(up)).mulScalar(-0.01 * Math.sign(ahead.y));
    ahead.set(above.x, ahead.y, above.z).normalize();
  }
  return { from: to.clone().sub(ahead.mulScalar(depth)), to };
}

export const bars = 150; // the height of what lies over the model's lower end while a tool is used

// From where photos were taken, if the eye isn't near there, and never from under the floor. With a tool's handles
// it stays on its side, and all of them are in reach: above the bars.
export function show_all(stage: Stage, kept: Bits, smooth = true, handles: Vec3[] = []) {
  const { camera, canvas } = stage;
  const { places, middle } = find_subject(stage, kept);
  const side = smooth ? camera.position.clone().sub(camera.target) : new Vec3(0.35, 0.35, 1);
  const back = handles.length ? side.normalize() : photographed_side(stage, middle, side.normalize());
  back.y = Math.max(back.y, 0.1);
  back.normalize();
  // Below there are the tools. Splats at one place, or a single one, have no extent.
  const covered = handles.length ? Math.min(0.5, bars / canvas.clientHeight) : 0;
  const distance = (1.15 * whole_from([...places, ...handles], camera, middle, back, shape_of(canvas))) / (1 - covered) || 2;
  const up = new Vec3().cross(back, new Vec3().cross(Vec3.UP, back)).normalize();
  middle.sub(up.mulScalar(covered * distance * camera.half_height));
  camera.look(middle.clone().add(back.mulScalar(distance)), middle, smooth);
  if (!smooth) camera.update(0);
  stage.draw();
}

function photographed_side({ photos, placement }: Stage, middle: Vec3, side: Vec3): Vec3 {
  let [nearest, best] = [side, -1];
  for (const photo of sights(photos, placing(placement))) {
    if (!looks_at(photo, middle)) continue;
    const theirs = photo.eye.sub(middle).normalize();
    if (theirs.dot(side) > best) [nearest, best] = [theirs, theirs.dot(side)];
  }
  return best > 0.7 ? side : nearest;
}
