import { Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { make_scene } from '../program/fake/scene';
import { all_bits } from './bits';
import { find_extent } from './extent';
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
