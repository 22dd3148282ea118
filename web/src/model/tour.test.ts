import { Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { all_bits } from './bits';
import { Camera } from './camera';
import { placing, unplaced } from './place';
import type { Stage } from './stage';
import { plan_tour } from './tour';

test.each([1, -1])('where a wall is in the way the eye sways to the other side (%i)', (side) => {
  // Seen from above: the eye stands 4 before what it looks at, the wall 20° beside it.
  const turn = (side * 20 * Math.PI) / 180;
  const wall = new Vec3(4 * Math.sin(turn), 0, 4 * Math.cos(turn));
  const in_file = placing(unplaced).invert().transformPoint(wall);
  const centres = Float32Array.from({ length: 3000 }, (_, i) => (i < 300 ? [in_file.x, in_file.y, in_file.z][i % 3]! : Math.sin(i)));
  const canvas = { clientWidth: 1600, clientHeight: 900 } as HTMLCanvasElement;
  const camera = new Camera();
  camera.look(new Vec3(0, 0, 4), Vec3.ZERO);
  camera.update(0);
  const tour = plan_tour({ camera, centres, placement: unplaced, canvas } as unknown as Stage, all_bits(1000));
  const angles = Array.from({ length: 40 }, (_, i) => {
    tour(i / 40);
    camera.update(0);
    return (side * Math.atan2(camera.position.x, camera.position.z) * 180) / Math.PI;
  });
  expect(Math.max(...angles)).toBeLessThan(18);
  expect(Math.min(...angles)).toBeLessThan(-30);
});
