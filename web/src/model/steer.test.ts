import { Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { Camera } from './camera';
import { steer } from './steer';
import type { Stage } from './stage';

test('two fingers that part lead nearer', () => {
  const canvas = Object.assign(new EventTarget(), { clientHeight: 800, setPointerCapture() {} });
  const camera = new Camera();
  steer({ canvas, camera, draw() {} } as unknown as Stage, () => false);
  const finger = (type: string, pointerId: number, clientX: number) =>
    canvas.dispatchEvent(Object.assign(new Event(type), { pointerId, clientX, clientY: 400, button: 0, pointerType: 'touch' }));
  finger('pointerdown', 1, 500);
  finger('pointerdown', 2, 600);
  const before = camera.distance;
  finger('pointermove', 2, 700);
  for (let i = 0; i < 20; ++i) camera.update(0.1);
  expect(camera.distance / before).toBeCloseTo(0.5, 1);
});

test('what lies under the mouse stays there when the wheel comes nearer', () => {
  const camera = new Camera();
  const under_mouse = () => {
    const { origin, direction } = camera.ray(0.5, 0.5, 1);
    const ahead = direction.dot(camera.rotation.transformVector(Vec3.FORWARD));
    return direction.clone().mulScalar(camera.distance / ahead).add(origin);
  };
  const before = under_mouse();
  camera.zoom(0.5, 0.25, -0.25);
  for (let i = 0; i < 20; ++i) camera.update(0.1);
  expect(under_mouse().distance(before)).toBeLessThan(0.01);
});
