import { Quat, Vec3 } from 'playcanvas';
import { describe, expect, test } from 'vitest';
import { all_bits } from './bits';
import { Camera } from './camera';
import { find_earlier_up } from './extent';
import { placing, unplaced, type Placement, type Triple } from './place';
import places from './real_places.json';
import type { Stage } from './stage';
import { lies_by_mistake, show_first, upright, type PhotoView } from './start';

const degrees = (a: Vec3, b: Vec3) => (Math.acos(Math.min(1, a.dot(b))) * 180) / Math.PI;
const in_world = (way: number[]) => placing(unplaced).transformVector(new Vec3(way)).normalize();

function earlier(centres: Float32Array, photo_up: number[]): Placement {
  const up = find_earlier_up(centres, all_bits(centres.length / 3), placing(unplaced), in_world(photo_up));
  const { x, y, z } = new Quat().setFromDirections(up, Vec3.UP).getEulerAngles();
  return { ...unplaced, rotation: [x, y, z] };
}

// Both have a large wall that is flatter than any floor.
describe.each(Object.entries(places))('the model of a real place (%s)', (_name, { up, photo, splats }) => {
  const centres = Float32Array.from(splats);
  const tilt = (placement: Placement) => degrees(placing(placement).transformVector(new Vec3(up as Triple)).normalize(), Vec3.UP);
  const first = upright(centres, { up: up as Triple });

  test('stands as its photographers stood', () => expect(tilt(first)).toBeLessThan(5));

  test('stands up if an earlier version has laid it askew, and nobody has turned it', () => {
    const askew = earlier(centres, photo.up);
    expect(tilt(askew)).toBeGreaterThan(40);
    expect(lies_by_mistake(askew, first, centres, photo as PhotoView)).toBe(true);
    expect(lies_by_mistake({ ...askew, rotation: [10, 20, 30] }, first, centres, photo as PhotoView)).toBe(false);
    expect(lies_by_mistake(first, first, centres, photo as PhotoView)).toBe(false);
  });
});

// A floor of splats, in a file whose up is -y.
const floor = Float32Array.from({ length: 3000 }, (_, i) => (i % 3 === 1 ? 0 : Math.sin(i * 12.9898) * 4));

test('a floor tells exactly what photographers know nearly', () => {
  const world = placing(upright(floor, { up: [0.05, -0.99, -0.06] }));
  expect(degrees(world.transformVector(new Vec3(0, -1, 0)), Vec3.UP)).toBeLessThan(0.5);
  const sloping = placing(upright(floor, { up: [0.3, -0.95, 0] }));
  expect(degrees(sloping.transformVector(new Vec3(0, -1, 0)), Vec3.UP)).toBeGreaterThan(15);
});

test('a model that an earlier version has laid on its side is placed anew', () => {
  const forward = new Vec3(0, 0.3, 1).normalize();
  const up = new Vec3(0, -1, 0.3).normalize();
  const photo = (turn: number): PhotoView => {
    const { x, y, z } = new Quat().setFromAxisAngle(forward, turn).transformVector(up);
    return { position: [0, -1, 0], forward: [forward.x, forward.y, forward.z], up: [x, y, z], fov: 50 };
  };
  const first = upright(floor, { up: [0, -1, 0] });
  for (const turn of [90, 180, 270]) expect(lies_by_mistake(earlier(floor, photo(turn).up), first, floor, photo(0))).toBe(true);

  const moved: Triple = [0, 0.1, 0];
  const on_its_side = earlier(floor, photo(90).up);
  const by_the_user = [{ ...on_its_side, position: moved }, { ...on_its_side, scale: 2 }, { ...unplaced, rotation: [0, 0, 60] as Triple }];
  for (const placement of by_the_user) expect(lies_by_mistake(placement, first, floor, photo(0))).toBe(false);
});

test.each([[0, 3], [3, 0], [0, -3], [-3, 0]])('the front is the side from which it was photographed (%d, %d)', (x, z) => {
  const camera = new Camera();
  const tiles = Float32Array.from({ length: 2700 }, (_, i) => [Math.floor(i / 3) % 30 - 15, 0, Math.floor(i / 90) - 15][i % 3]! / 5);
  const stage = { camera, centres: tiles, placement: unplaced, draw: () => {} } as unknown as Stage;
  const position: Triple = [x, -1, z];
  const { x: ahead, y: down, z: aside } = new Vec3(-x, 1, -z).normalize();
  show_first(stage, all_bits(900), { position, forward: [ahead, down, aside], up: [0, -1, 0], fov: 50 });
  const seen_from = camera.position.clone().sub(camera.target);
  camera.look_from('front');
  camera.update(0);
  const front = camera.position.clone().sub(camera.target);
  expect(front.dot(seen_from)).toBeGreaterThan(0.8 * front.length() * seen_from.length());
});
