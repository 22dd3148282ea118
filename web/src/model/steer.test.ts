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
