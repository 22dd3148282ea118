// A smooth way round what is looked at, for videos and for pages that play. It begins and ends with the
// view that is seen now. Where a full turn would lead through something, the eye sways to and fro.
import { Quat, Vec3 } from 'playcanvas';
import type { Bits } from './bits';
import { sample } from './extent';
import { frame, shape_of } from './frame';
import { placing } from './place';
import type { Stage } from './stage';

export const tour_seconds = 15;

export const film_sizes = {
  portrait: { width: 1080, height: 1920 },
  landscape: { width: 1920, height: 1080 },
};

const steps = 72; // in which a turn is looked at
const widest = 40; // degrees to either side, where it sways

// Leads the camera to any part of the way, 0 to 1, and with null back to the view that was seen before. It
// is there with its next update, like after any movement.
export type Tour = (part: number | null) => void;

// For pictures of this shape.
export function plan_tour(stage: Stage, kept: Bits, shape = shape_of(stage.canvas)): Tour {
  const { camera, centres, placement } = stage;
  camera.look_from(null);
  camera.update(0);
  const { target, distance, widen } = camera;
  const away = frame(stage, kept, shape);
  const from = camera.position.clone().sub(target);
  // Straight above it there would be no way round.
  if (Math.abs(from.y) > 0.99 * distance) from.add(camera.rotation.transformVector(Vec3.DOWN).mulScalar(0.15 * distance));
  const angle = find_way(find_obstacles(sample(centres, kept, placing(placement)), target, from));
  const back = from.clone().normalize();
  return (part) => {
    if (part === null) {
      camera.widen = widen;
      return camera.look(from.clone().add(target), target);
    }
    const turned = new Quat().setFromAxisAngle(Vec3.UP, angle(part)).transformVector(back);
    camera.look(turned.clone().mulScalar(away(turned)).add(target), target);
  };
}

// For each step of a full turn: is something there where the eye would be?
function find_obstacles(places: Vec3[], target: Vec3, from: Vec3): boolean[] {
  const ahead = new Vec3(from.x, 0, from.z);
  const radius = ahead.length();
  const aside = new Vec3().cross(Vec3.UP, ahead);
  const near = 0.1 * from.length();
  const there = new Uint32Array(steps);
  for (const place of places) {
    const way = place.clone().sub(target);
    if (Math.abs(way.y - from.y) > near || Math.abs(Math.hypot(way.x, way.z) - radius) > near) continue;
    const turn = Math.atan2(way.dot(aside), way.dot(ahead)) / (2 * Math.PI);
    ++there[Math.round((turn + 1) * steps) % steps]!;
  }
  return Array.from(there, (count) => count > places.length / 2000);
}

function find_way(obstacles: boolean[]): (part: number) => number {
  if (!obstacles.includes(true)) return (part) => 360 * part;
  const free = (way: number) => {
    let step = 1;
    while ((step * 360) / steps < widest && !obstacles[(way * step + steps) % steps]) ++step;
    return ((step - 1) * 360) / steps;
  };
  const [left, right] = [free(-1), free(1)];
  const [middle, reach] = [(right - left) / 2, Math.max((left + right) / 2, 2)];
  const start = Math.asin(-middle / reach);
  return (part) => middle + reach * Math.sin(start + 2 * Math.PI * part);
}
