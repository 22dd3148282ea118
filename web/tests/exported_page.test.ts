// A model as a web page: one file, opened from the disk on a telephone without a network. The program's own
// tests see to the file's form; here it has what the viewer needs of it.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { chromium, type BrowserContextOptions, type Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { make_scene } from '../src/program/fake/scene';
import { browser_arguments, colours } from './window';

const viewer = new URL('../../build/pages-under-test/html-viewer/', import.meta.url);
const view = {
  target: [0, 1, 0], yaw: 0, pitch: -10, distance: 8, horizontalFrameOffset: 0, projection: 0, orthoHeight: 1,
  orthographicView: null, roll: 0, projectionOffset: [0, 0], projectionScaleX: 1, fov: 50, nearClip: 0.1, farClip: 1000,
};

function write_page(model: Uint8Array, more: object = {}) {
  const pieces: string[] = [];
  for (let at = 0; at < model.length; at += 786_432) {
    const base64 = Buffer.from(model.subarray(at, at + 786_432)).toString('base64');
    pieces.push(`<script type="application/octet-stream" data-ply-chunk>${base64}</script>`);
  }
  const folder = mkdtempSync(`${tmpdir()}/exported-`);
  const file = `${folder}/preview.html`;
  writeFileSync(
    file,
    `<!doctype html><html lang="en"><meta charset="utf-8">
    <meta name="viewport" content="width=device-width,initial-scale=1">
    <style>${readFileSync(new URL('style.css', viewer), 'utf8')}</style>
    <canvas id="scene"></canvas>
    <header><img id="logo" alt=""><nav><button id="play" disabled></button><button id="replay" disabled></button><button id="reset" disabled></button></nav></header>
    <div id="loading"><strong id="loading-title"></strong><p id="loading-detail"></p></div><div id="status"></div>
    <script type="application/json" id="viewer-config">${JSON.stringify({ locale: 'en', splatCount: 1, view: { ...view, ...more } })}</script>
    <script type="application/json" id="viewer-photos">[{"position":[0,-2,-8],"forward":[0,0,1]}]</script>
    ${pieces.join('\n')}
    <script>${readFileSync(new URL('runtime.js', viewer), 'utf8').replaceAll('</script', '<\\/script')}</script>`,
  );
  return { file, remove: () => rmSync(folder, { recursive: true }) };
}

async function with_page(model: Uint8Array, more: object, browsing: BrowserContextOptions, use: (page: Page) => Promise<void>) {
  const { file, remove } = write_page(model, more);
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: browser_arguments });
  try {
    const page = await browser.newPage(browsing);
    page.setDefaultTimeout(60_000);
    await page.goto(`file://${file}`);
    await page.locator('#loading').waitFor({ state: 'detached' });
    await use(page);
  } finally {
    await browser.close();
    remove();
  }
}
const small = { viewport: { width: 600, height: 400 } };
const telephone = { viewport: { width: 390, height: 800 }, isMobile: true, hasTouch: true, offline: true };

test('a page moves until its viewer has come, which is the last of it', async () => {
  const { file, remove } = write_page(new Uint8Array());
  writeFileSync(file, readFileSync(file, 'utf8').split('<script')[0]!);
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: browser_arguments });
  try {
    const page = await browser.newPage();
    await page.goto(`file://${file}`);
    const states = () => document.getAnimations().map(({ playState }) => playState);
    expect(await page.evaluate(states)).toEqual(['running']);
    await page.evaluate(() => document.getElementById('loading')!.style.setProperty('--part', '0.5'));
    expect(await page.evaluate(states)).toEqual([]);
  } finally {
    await browser.close();
    remove();
  }
});

test.each([
  ['whole', 1, /One finger turns/],
  ['cut off', 0.5, /not complete/],
])('a page that is %s', async (_what, part, says) => {
  const model = make_scene(30_000, 1);
  await with_page(model.subarray(0, model.length * part), {}, telephone, async (page) => {
    expect(await page.locator('#status').innerText()).toMatch(says);
    if (part < 1) return;

    const middle = { x: 0, y: 200, width: 390, height: 300 }; // nothing but the model
    const picture = () => page.screenshot({ clip: middle });
    let first = await picture();
    const rests = async () => {
      const before = first;
      first = await picture();
      return first.equals(before) && new Set(first).size > 100; // not one colour
    };
    await expect.poll(rests).toBe(true);
    await page.getByRole('button', { name: 'Play', exact: true }).click();
    await expect.poll(async () => first.equals(await picture())).toBe(false);
  });
});

test('a page that begins with a view from above can be turned all the same', async () => {
  const from_above = { projection: 1, orthographicView: 'top', pitch: -90, target: [0, 0, 0] };
  await with_page(make_scene(30_000), from_above, small, async (page) => {
    const sees_sky = async () => Math.max(...(await colours(page, [[0.5, 0.03]]))[0]!) < 60;
    await expect.poll(sees_sky).toBe(false);
    await page.mouse.move(300, 200);
    await page.mouse.down();
    await page.mouse.move(300, 60, { steps: 5 });
    await page.mouse.up();
    await expect.poll(sees_sky).toBe(true);
  });
});

// How much each coefficient of the harmonics counts where one looks so, as all programs have agreed.
const [yaw, pitch] = [120, 50];
const shares = [0.374, 0.157, -0.272, -0.466, 0.269, -0.218, -0.195, -0.151, 0.155, -0.396, -0.169, -0.298, 0.123, -0.129, 0.476];

test('a splat has the colour that it shows to this side', async () => {
  // The first band makes it redder, the second greener, the third bluer, each coefficient by 0.06.
  const model = make_scene(1, 3);
  const splat = new DataView(model.buffer, model.length - 59 * 4);
  const set = (from: number, ...values: number[]) => values.forEach((value, i) => splat.setFloat32(4 * (from + i), value, true));
  set(0, ...Array(51).fill(0), 9, 0, 0, 0, 1, 0, 0, 0);
  shares.forEach((share, k) => set(6 + 15 * (k < 3 ? 0 : k < 8 ? 1 : 2) + k, 0.06 / share));

  await with_page(model, { target: [0, 0, 0], yaw, pitch }, small, async (page) => {
    const difference = async () => {
      const seen = (await colours(page, [[0.5, 0.5]]))[0]!;
      return Math.max(...[0.68, 0.8, 0.92].map((part, i) => Math.abs(part * 255 - seen[i]!)));
    };
    await expect.poll(difference).toBeLessThan(8);
  });
});
