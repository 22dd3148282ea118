import { Mat4, Quat, Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { make_scene } from '../program/fake/scene';
import { all_bits } from './bits';
import { find_extent, find_up } from './extent';
import { placing, unplaced } from './place';
import { read_splats } from './read';

const count = 20_000;

async function scene() {
  const centres = new Float32Array(3 * count);
  const file = async function* () {
    yield make_scene(count);
  };
  await read_splats(file(), ({ stride }) => (block, first) => {
    for (let i = 0; i * stride < block.length; ++i) centres.set(block.subarray(i * stride, i * stride + 3), 3 * (first + i));
  });
  return centres;
}

test('what floats about far away makes a model no larger', async () => {
  const { low, high } = find_extent(await scene(), all_bits(count), placing(unplaced));
  expect(low.distance(new Vec3(-6, 0, -6))).toBeLessThan(2);
  expect(high.distance(new Vec3(6, 2.5, 6))).toBeLessThan(2);
});

test('the floor tells what is upright, however the photo was held', async () => {
  const centres = await scene();
  const tilted = new Mat4().setFromEulerAngles(25, 40, -15);
  const upright = tilted.transformVector(Vec3.UP);
  for (const [x, z] of [[0, 0], [20, 0], [-15, 25]]) {
    const photo = new Quat().setFromEulerAngles(x!, 0, z!).transformVector(upright);
    const found = find_up(centres, all_bits(count), tilted.clone().mul(placing(unplaced)), photo);
    expect(Math.acos(Math.min(1, found.dot(upright))) * (180 / Math.PI)).toBeLessThan(1);
  }
});
