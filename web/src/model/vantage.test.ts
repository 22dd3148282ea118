import { Vec3 } from 'playcanvas';
import { expect, test } from 'vitest';
import { all_bits } from './bits';
import { placing, unplaced } from './place';
import { find_vantage } from './vantage';

// Between 0 and 1, the same each time, evenly spread in any number of dimensions.
const spread = (i: number, dimension: number) => ((i + 1) * [0.8191725, 0.6710436, 0.5497005][dimension]!) % 1;

type Sheet = [corner: Vec3, along: Vec3, across: Vec3, count: number];

// Sheets of splats, as fine as photos from there have shown them.
function seen_from(photographers: Vec3, sheets: Sheet[]) {
  const places = sheets.flatMap(([corner, along, across, count]) =>
    Array.from({ length: count }, (_, i) =>
      along.clone().mulScalar(spread(i, 0)).add(across.clone().mulScalar(spread(i, 1))).add(corner)));
  const to_file = placing(unplaced).invert();
  const centres = Float32Array.from(places.flatMap((place) => {
    const { x, y, z } = to_file.transformPoint(place);
    return [x, y, z];
  }));
  const sizes = places.map((place, i) => Math.log(place.distance(photographers) / 200) + 0.6 * (spread(i, 2) - 0.5));
  const solids = { numbers: places.map((_, i) => i), sizes };
  return find_vantage(solids, centres, all_bits(places.length), placing(unplaced), Math.tan(Math.PI * 25 / 180))!;
}

const at = (x: number, y: number, z: number) => new Vec3(x, y, z);
const house: Sheet[] = [
  [at(-5, 0, 0), at(10, 0, 0), at(0, 6, 0), 3000],
  [at(-8, 0, 0), at(16, 0, 0), at(0, 0, 6), 1000],
];

test.each([1, -1])('a house is seen from the side from which it was photographed (%i)', (side) => {
  const turned = house.map(([corner, along, across, count]): Sheet => [corner, along, across.clone().mul(at(1, 1, side)), count]);
  const { from, to } = seen_from(at(3, 1.6, 12 * side), turned);
  expect(from.z * side).toBeGreaterThan(5);
  expect(from.y).toBeGreaterThan(0);
  expect(to.distance(at(0, 3, 0))).toBeLessThan(2.5);
});

test('a fence before the house is passed by', () => {
  const fence: Sheet = [at(-4, 0, 7), at(5, 0, 0), at(0, 6, 0), 300];
  const { from, to } = seen_from(at(0, 1.6, 12), [...house, fence]);
  // Where the way to the middle of the house crosses the fence's plane.
  const crossing = from.clone().lerp(to, from, (7 - to.z) / (from.z - to.z));
  expect(from.z).toBeGreaterThan(0);
  expect(from.z < 7 || crossing.x > 0 || crossing.y > 5).toBe(true);
});

test('a room is seen from within', () => {
  const walls: Sheet[] = [-4, 4].flatMap((far): Sheet[] => [
    [at(-4, 0, far), at(8, 0, 0), at(0, 3, 0), 800],
    [at(far, 0, -4), at(0, 0, 8), at(0, 3, 0), 800],
  ]);
  const floors = [0, 3].map((height): Sheet => [at(-4, height, -4), at(8, 0, 0), at(0, 0, 8), 600]);
  const { from } = seen_from(at(0.5, 1.6, -0.5), [...walls, ...floors]);
  expect(from.distance(at(0.5, 1.6, -0.5))).toBeLessThan(1);
});
