import { Quat, Vec3, Vec4 } from 'playcanvas';
import { describe, expect, test } from 'vitest';
import { all_bits } from './bits';
import { Camera } from './camera';
import { frame, shape_of } from './frame';
import { placing, unplaced, type Triple } from './place';
import { show_all } from './start';
import type { Stage } from './stage';

// A box full of splats, with a thin spire, and one splat that floats far away.
function stage_with([wide, high, deep]: Triple, clientWidth: number, clientHeight: number) {
  const centres = Float32Array.from({ length: 15000 }, (_, i) => (((i * 0.754877 + (i % 3) * 0.31) % 1) - 0.5) * [wide, high, deep][i % 3]!);
  for (let i = 0; i < 60; ++i) centres.set([0, -high * (0.5 + i / 300), 0], 3 * i);
  centres.set([0, 1e4, 0], 3 * 4000);
  const canvas = { clientWidth, clientHeight } as HTMLCanvasElement;
  return { camera: new Camera(), centres, placement: unplaced, canvas, photos: [], draw() {} } as unknown as Stage;
}

// As the list keeps it for the next time, and as exported pages begin.
test('a view that was kept is seen again from the same place', () => {
  const [camera, again] = [new Camera(), new Camera()];
  camera.look(new Vec3(3, 2, -5), new Vec3(1, 0, 1));
  camera.update(0);
  again.show(camera.view());
  expect(again.position.distance(camera.position)).toBeLessThan(1e-3);
  expect(again.target.distance(camera.target)).toBeLessThan(1e-3);
});

// How far the outermost splat lies from the middle of the picture: 1 is its edge.
function reach({ camera, centres }: Stage, shape: number) {
  const to_picture = camera.projection_matrix(shape).mul(camera.view_matrix());
  let most = 0;
  for (let i = 0; i < centres.length / 3; ++i) {
    if (i === 4000) continue;
    const place = placing(unplaced).transformPoint(new Vec3([...centres.subarray(3 * i, 3 * i + 3)]));
    const { x, y, w } = to_picture.transformVec4(new Vec4(place.x, place.y, place.z, 1));
    most = Math.max(most, Math.abs(x) / w, Math.abs(y) / w);
  }
  return most;
}

describe.each<[string, Triple]>([['tall', [1, 9, 1]], ['flat', [9, 0.4, 9]], ['wide', [9, 1, 1]]])('a %s model', (_name, size) => {
  test.each([[1280, 740], [760, 900]])('fills a window of %i × %i and is whole', (width, height) => {
    const stage = stage_with(size, width, height);
    show_all(stage, all_bits(5000), false);
    const found = reach(stage, shape_of(stage.canvas));
    expect(found).toBeGreaterThan(0.65);
    expect(found).toBeLessThan(0.9);
  });

  test('is whole in an upright picture, too, and from all sides', () => {
    const stage = stage_with(size, 1280, 740);
    const { camera } = stage;
    show_all(stage, all_bits(5000), false);
    const from = camera.position.clone();
    const { middle, farther } = frame(stage, all_bits(5000), 9 / 16);
    for (const angle of [0, 70, 160, 250]) {
      const turn = new Quat().setFromAxisAngle(Vec3.UP, angle);
      camera.look(turn.transformVector(from.clone().sub(middle)).mulScalar(farther(turn)).add(middle), middle);
      camera.update(0);
      expect(reach(stage, 9 / 16)).toBeLessThan(1);
    }
  });
});

test('what the window shows from near is seen as large in every other picture', () => {
  const stage = stage_with([9, 3, 9], 1280, 740);
  const { camera } = stage;
  camera.look(new Vec3(0, 0, 1), new Vec3(0, 0, -1));
  camera.update(0);
  for (const [shape, widest] of [[16 / 9, 1], [9 / 16, 1.5]] as const) {
    expect(frame(stage, all_bits(5000), shape).farther(new Quat())).toBe(1);
    expect(camera.widen).toBeLessThanOrEqual(widest);
  }
});

test('who is lost sees all from where photos were taken, and from above', () => {
  const stage = stage_with([9, 3, 9], 1280, 740);
  const { camera } = stage;
  const see_all_from = (x: number, y: number, z: number) => {
    camera.look(new Vec3(x, y, z), Vec3.ZERO);
    camera.update(0);
    show_all(stage, all_bits(5000));
    for (let i = 0; i < 200; ++i) camera.update(0.05);
    return camera.position.clone().sub(camera.target);
  };
  expect(see_all_from(3, -6, 3).y).toBeGreaterThan(0);
  expect(see_all_from(0, 1, 9).z).toBeGreaterThan(9);
  // In the file's coordinates, which are turned by half a turn about z.
  stage.photos = [{ position: [0, -2, -20], forward: [0, 0, 1] }, { position: [0, -2, 20], forward: [0, 0, 1] }];
  expect(see_all_from(0, 1, 9).z).toBeLessThan(-9);
});
