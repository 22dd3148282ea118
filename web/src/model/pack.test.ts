import { expect, test } from 'vitest';
import { pack_splats } from './pack';

// The graphics card works out the first number of a rotation, and takes it for a positive one.
test('a rotation is packed the same with all its signs turned, and no other', () => {
  const names = 'x y z f_dc_0 f_dc_1 f_dc_2 opacity scale_0 scale_1 scale_2 rot_0 rot_1 rot_2 rot_3'.split(' ');
  const at = Object.fromEntries(names.map((name, i) => [name, i]));
  const pack = (...rotation: number[]) => {
    const { packed, take } = pack_splats({ count: 1, stride: names.length, at, bands: 0 }, false);
    take(Float32Array.of(...Array(10).fill(0), ...rotation), 0);
    return packed;
  };
  expect(pack(-0.5, -0.1, 0.7, -0.5)).toEqual(pack(0.5, 0.1, -0.7, 0.5));
  expect(pack(-0.5, 0.1, -0.7, 0.5)).not.toEqual(pack(0.5, 0.1, -0.7, 0.5));
});
