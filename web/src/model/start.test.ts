import { Quat, Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { unplaced, type Triple } from './place';
import { lies_by_mistake, upright, type PhotoView } from './start';

// A floor of splats, in a file whose up is -y.
const floor = Float32Array.from({ length: 3000 }, (_, i) => (i % 3 === 1 ? 0 : Math.sin(i * 12.9898) * 4));

test('a model that an earlier version has laid on its side is placed anew', () => {
  const forward = new Vec3(0, 0.3, 1).normalize();
  const up = new Vec3(0, -1, 0.3).normalize();
  const photo = (turn: number): PhotoView => {
    const { x, y, z } = new Quat().setFromAxisAngle(forward, turn).transformVector(up);
    return { position: [0, -1, 0], forward: [forward.x, forward.y, forward.z], up: [x, y, z], fov: 50 };
  };
  const first = upright(floor, photo(0));
  for (const turn of [90, 180, 270]) expect(lies_by_mistake(upright(floor, photo(turn)), first, floor, photo(0))).toBe(true);

  const moved: Triple = [0, 0.1, 0];
  const by_the_user = [first, { ...first, position: moved }, { ...upright(floor, photo(90)), scale: 2 }, { ...unplaced, rotation: [0, 0, 60] as Triple }];
  for (const placement of by_the_user) expect(lies_by_mistake(placement, first, floor, photo(0))).toBe(false);
});
