// How a model stands and is seen when it opens: from where its capture was taken, or, where nobody knows
// that, from before it and a little above.
import { Quat, Vec3 } from 'playcanvas';
import { all_bits, type Bits } from './bits';
import type { View } from './camera';
import { find_extent, find_up } from './extent';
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

// The turn by which a capture stands upright. All of its splats tell: what the user has cut out of them has
// no floor any more.
export function upright(centres: Float32Array, photo: PhotoView): Placement {
  const world = placing(unplaced);
  const up = find_up(centres, all_bits(centres.length / 3), world, world.transformVector(new Vec3(photo.up)));
  const { x, y, z } = new Quat().setFromDirections(up, Vec3.UP).getEulerAngles();
  return { ...unplaced, rotation: [x, y, z] };
}

const turn_of = ({ rotation }: Placement) => new Quat().setFromEulerAngles(...rotation);
const are_alike = (a: Placement, b: Placement) => Math.abs(turn_of(a).dot(turn_of(b))) > Math.cos(Math.PI / 720);

// Earlier versions took every photo for one of a camera that was held level. Where it was not, the model
// got a first placement on its side or head, and has it still unless the user has changed it.
export function lies_by_mistake(now: Placement, first: Placement, centres: Float32Array, photo: PhotoView) {
  if (now.scale !== 1 || now.position.some((value) => value !== 0) || are_alike(now, first)) return false;
  return [90, 180, 270].some((angle) => {
    const turned = new Quat().setFromAxisAngle(new Vec3(photo.forward), angle).transformVector(new Vec3(photo.up));
    return are_alike(now, upright(centres, { ...photo, up: [turned.x, turned.y, turned.z] }));
  });
}

export async function start_view(stage: Stage, kept: Bits, photo: PhotoView | null, last: View | null = null) {
  const { camera, centres } = stage;
  const world = placing(stage.placement);
  if (last) return camera.show(last);
  if (!photo) return show_all(stage, kept, false);

  const from = world.transformPoint(new Vec3(photo.position));
  const forward = world.transformVector(new Vec3(photo.forward)).normalize();
  const { middle, size } = find_extent(centres, kept, world);
  camera.fov = Math.min(65, Math.max(35, photo.fov));
  camera.look(from, from.clone().add(forward));
  camera.update(0);
  const subject = await stage.place_at(stage.canvas.clientWidth / 2, stage.canvas.clientHeight / 2);
  const depth = subject ? subject.sub(from).dot(forward) : middle.sub(from).dot(forward);
  camera.look(from, from.clone().add(forward.mulScalar(Math.max(depth, size / 50))));
  camera.update(0);
}

export function show_all(stage: Stage, kept: Bits, smooth = true) {
  const { camera } = stage;
  const { places, middle } = find_subject(stage, kept);
  const back = smooth ? camera.position.clone().sub(camera.target).normalize() : new Vec3(0.35, 0.35, 1).normalize();
  // Below there are the tools. Splats at one place, or a single one, have no extent.
  const distance = 1.15 * whole_from(places, camera, middle, back, shape_of(stage.canvas)) || 2;
  camera.look(middle.clone().add(back.mulScalar(distance)), middle, smooth);
  if (!smooth) camera.update(0);
  stage.draw();
}
