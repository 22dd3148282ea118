import { Quat, Vec3 } from 'playcanvas';
import { describe, expect, test } from 'vitest';
import { all_bits } from './bits';
import { Camera } from './camera';
import type { Photo } from './photos';
import { placing, unplaced, type Triple } from './place';
import type { Stage } from './stage';
import { plan_tour } from './tour';

const to_file = placing(unplaced).invert();
const triple = ({ x, y, z }: Vec3): Triple => [x, y, z];

// In the viewer's world. The eye stands 4 before the middle.
function film(places: Vec3[], photos: { at: Vec3; to: Vec3 }[] = [], eye = new Vec3(0, 0, 4), shape = 16 / 9) {
  const camera = new Camera();
  camera.look(eye, Vec3.ZERO);
  camera.update(0);
  const stage = {
    camera,
    centres: Float32Array.from(places.flatMap((place) => triple(to_file.transformPoint(place)))),
    placement: unplaced,
    photos: photos.map(({ at, to }): Photo => ({
      position: triple(to_file.transformPoint(at)), forward: triple(to_file.transformVector(to.clone().sub(at).normalize())),
    })),
  } as unknown as Stage;
  const tour = plan_tour(stage, all_bits(places.length), shape);
  return Array.from({ length: 60 }, (_, i) => {
    tour(i / 60);
    camera.update(0);
    return { eye: camera.position.clone(), target: camera.target, to_eye: camera.view_matrix() };
  });
}

const around = (angle: number, height = 0, distance = 4) =>
  new Quat().setFromEulerAngles(-height, angle, 0).transformVector(new Vec3(0, 0, distance));
const angle_of = ({ eye }: { eye: Vec3 }) => (Math.atan2(eye.x, eye.z) * 180) / Math.PI;
const steps = (from: number, to: number, by: number) => Array.from({ length: (to - from) / by + 1 }, (_, i) => from + i * by);
// A lawn with something on it.
const lawn = Array.from({ length: 4000 }, (_, i) => {
  const [x, z] = [((i * 0.754877) % 1) - 0.5, ((i * 0.56984) % 1) - 0.5];
  return i % 2 ? new Vec3(20 * x, -0.5, 20 * z) : new Vec3(x, ((i * 0.3819) % 1) - 0.5, z);
});

describe('the eye stays where photos were taken', () => {
  test.each([
    ['round something, twice', steps(0, 350, 10).flatMap((angle) => [around(angle, 5), around(angle, 50)]), around(0, 5), 360],
    ['before something, rising and coming nearer', steps(-30, 50, 5).map((angle) => around(angle, angle / 3 + 10, 4 - angle / 40)), around(0, 10), 80],
    ['from above', [-1, 0, 1].flatMap((x) => [-1, 0, 1].map((z) => new Vec3(x, 4, z))), new Vec3(0.2, 4, 0), 360],
  ])('%s', (_what, places, eye, reach) => {
    const seen = film(lawn, places.map((at) => ({ at, to: Vec3.ZERO })), eye);
    expect(seen[0]!.eye.distance(eye)).toBeLessThan(0.01);
    const nearest = seen.map(({ eye }) => Math.min(...places.map((place) => place.distance(eye))));
    expect(Math.max(...nearest)).toBeLessThan(0.9);
    const angles = seen.map(angle_of);
    expect(Math.max(...angles) - Math.min(...angles)).toBeGreaterThan(0.9 * reach);
    expect(Math.max(...angles) - Math.min(...angles)).toBeLessThan(reach + 1);
  });

  test('and looks around where somebody did so', () => {
    const here = new Vec3(0, 0, 4);
    const seen = film(lawn, steps(0, 330, 30).map((angle) => ({ at: here, to: around(angle).add(here) })));
    for (const { eye } of seen) expect(eye.distance(here)).toBeLessThan(0.01);
    const ways = seen.map(({ eye, target }) => target.sub(eye).normalize());
    for (const angle of steps(0, 330, 30)) expect(Math.max(...ways.map((way) => way.dot(around(angle)) / 4))).toBeGreaterThan(0.99);
  });
});

test.each([
  ['small', 0.5],
  ['larger than the picture', 3],
])('what was kept of a model stays in its place of the picture (%s)', (_what, size) => {
  const middle = new Vec3(0.6, 0.2, -1.5);
  const toy = lawn.filter((_, i) => i % 2 === 0).map((place) => place.clone().mulScalar(size).add(middle));
  const places = film(toy, steps(0, 350, 10).map((angle) => ({ at: around(angle), to: Vec3.ZERO }))).map(({ to_eye }) => to_eye.transformPoint(middle));
  for (const { x, y, z } of places) {
    expect(x / z).toBeCloseTo(places[0]!.x / places[0]!.z, 1);
    expect(y / z).toBeCloseTo(places[0]!.y / places[0]!.z, 1);
  }
});

test.each([1, -1])('where nobody knows the photos, and a wall is in the way, it sways to the other side (%i)', (side) => {
  const wall = around(side * 20);
  const seen = film(Array.from({ length: 1000 }, (_, i) => (i < 100 ? wall : new Vec3(Math.sin(3 * i), Math.sin(3 * i + 1), Math.sin(3 * i + 2)))));
  const angles = seen.map((each) => side * angle_of(each));
  expect(Math.max(...angles)).toBeLessThan(18);
  expect(Math.min(...angles)).toBeLessThan(-30);
});
