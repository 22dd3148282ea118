// How a model stands, and with which view it begins: that of the photo which shows most of what the others
// show, or, where nobody knows the photos, from before it and a little above.
import { Quat, Vec3 } from 'playcanvas';
import { all_bits, type Bits } from './bits';
import { find_earlier_up, level, sample } from './extent';
import { find_subject, shape_of, whole_from } from './frame';
import { placing, unplaced, type Placement, type Triple } from './place';
import type { Stage } from './stage';

// The camera of one of the photos, in the coordinates of the model's file.
export interface PhotoView {
  position: Triple;
  forward: Triple;
  up: Triple;
  fov: number;
}

const floor_knows_better = 6; // degrees, than those who held the cameras

// The turn by which a model stands upright, whose file has this up. All of its splats tell: what the user has
// cut out of them has no floor any more.
export function upright(centres: Float32Array, up: Triple): Placement {
  const world = placing(unplaced);
  return standing(level(centres, all_bits(centres.length / 3), world, world.transformVector(new Vec3(up)), floor_knows_better));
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
  const { camera, centres } = stage;
  camera.look_from(null);
  if (!photo) return show_all(stage, kept, smooth);
  const world = placing(stage.placement);
  const from = world.transformPoint(new Vec3(photo.position));
  const forward = world.transformVector(new Vec3(photo.forward)).normalize();
  camera.fov = Math.min(65, Math.max(35, photo.fov));
  const depth = find_depth(sample(centres, kept, world), from, forward, camera.half_height);
  camera.look(from, from.clone().add(forward.mulScalar(depth)), smooth);
  if (!smooth) camera.update(0);
  stage.draw();
}

// How far away that is which fills the middle of the picture.
function find_depth(places: Vec3[], from: Vec3, forward: Vec3, half_height: number) {
  const way = new Vec3();
  const depths: number[] = [];
  for (const place of places) {
    const depth = way.sub2(place, from).dot(forward);
    const aside = Math.sqrt(Math.max(0, way.lengthSq() - depth * depth));
    if (depth > 0 && aside < 0.3 * half_height * depth) depths.push(depth);
  }
  return depths.sort((a, b) => a - b)[depths.length >> 2] ?? 1;
}

export const bars = 150; // the height of what lies over the model's lower end while a tool is used

// With a tool's handles all of them are in reach: above the bars.
export function show_all(stage: Stage, kept: Bits, smooth = true, handles: Vec3[] = []) {
  const { camera, canvas } = stage;
  const { places, middle } = find_subject(stage, kept);
  const back = smooth ? camera.position.clone().sub(camera.target).normalize() : new Vec3(0.35, 0.35, 1).normalize();
  if (back.y < 0.1) back.y = 0.1; // nobody wants to see all from under the floor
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
