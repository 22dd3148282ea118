import { expect, test, vi } from 'vitest';
import { gather_splats, type Pieces } from '../encode/splats';
import { all_bits } from '../model/bits';
import { make_scene } from '../program/fake/scene';
import { as_ply, save_as } from './file';

async function places(...pieces: Uint8Array[]) {
  const model: Pieces = (async function* () {
    yield* pieces;
  })();
  return (await gather_splats(model)).places;
}

// Far more than are read at once.
test('a saved file has all splats but those that were deleted', async () => {
  const scene = make_scene(50_000);
  const kept = all_bits(50_000);
  kept[5_000] = 0b1111_0111; // without the splat 40,003
  const wishes = { adjust: async () => true, tell() {}, signal: new AbortController().signal };
  const saved = await save_as('ply', new Blob([scene]), kept, wishes);
  const before = await places(scene);
  const left = before.filter((_, i) => Math.floor(i / 3) !== 40_003);
  expect(await places(new Uint8Array(await saved!.arrayBuffer()))).toEqual(left);
});

test('a PLY with columns of other programs is decoded, and a plain one is taken as it is', async () => {
  const jobs: unknown[] = [];
  class Decoder {
    onmessage = (_: object) => {};
    terminate() {}
    postMessage(job: unknown) {
      jobs.push(job);
      this.onmessage({ data: { done: {} } });
    }
  }
  vi.stubGlobal('Worker', Decoder);
  const scene = Buffer.from(make_scene(9));
  const plain = new Blob([scene]);
  expect(await as_ply(plain, 'garden.ply')).toBe(plain);
  expect(jobs).toEqual([]);
  const coloured = scene.toString('latin1').replace('end_header', 'property uchar red\nend_header');
  await as_ply(new Blob([Buffer.from(coloured, 'latin1')]), 'garden.ply');
  expect(jobs).toMatchObject([{ task: 'decode', name: 'garden.ply' }]);
});
