// The pages in Debian's Chromium, with the stand-in in the program's place. No server is needed: every
// request is answered from the folder that `npm run build:tests` has made.
import { mkdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import axe from 'axe-core';
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect } from 'vitest';
import type { FilesDropped, PipelineEvent, TaskRecord } from '../src/program/records';

const built = fileURLToPath(new URL('../../build/pages-under-test/', import.meta.url));
const types: Record<string, string> = { html: 'text/html', js: 'text/javascript', css: 'text/css', jpg: 'image/jpeg' };
// As the program gives it to its pages.
const policy =
  "default-src 'self'; script-src 'self' 'wasm-unsafe-eval'; img-src 'self' blob: data:; " +
  "style-src 'self' 'unsafe-inline'; font-src 'self' data:; worker-src 'self' blob:";

const sizes = { least: [760, 560], usual: [1500, 850], large: [2560, 1440] } as const;

// Models are drawn without a graphics card.
export const browser_arguments = ['--no-sandbox', '--use-gl=angle', '--use-angle=swiftshader', '--enable-unsafe-swiftshader'];

let browser: Browser;
let page: Page;
let complaints: string[] = [];
let forget: () => Promise<unknown>; // all that the page has kept

// One window for all tests of a file: a new one takes longer than most of them.
export function use_browser() {
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: browser_arguments });
    const context = await browser.newContext({ locale: 'en-GB' });
    context.setDefaultTimeout(60_000);
    await context.route('**', (route) => {
      const name = new URL(route.request().url()).pathname.slice(1) || 'index.html';
      const contentType = types[name.split('.').at(-1)!] ?? 'application/octet-stream';
      const headers = { 'Content-Security-Policy': policy };
      return route.fulfill({ body: readFileSync(built + name), contentType, headers });
    });
    page = await context.newPage();
    const storage = await context.newCDPSession(page);
    forget = () => storage.send('Storage.clearDataForOrigin', { origin: 'https://pages.test', storageTypes: 'all' });
    page.on('console', (message) => {
      if (['error', 'warning'].includes(message.type())) complaints.push(message.text());
    });
    page.on('pageerror', (error) => complaints.push(String(error)));
  });
  afterAll(() => browser?.close());
}

// The program as it starts for the first time. Whatever the page complains about fails the test.
export async function with_window({ scene = '' }: { scene?: string }, use: (page: Page) => Promise<void>) {
  await set_window('light', 'usual');
  await page.goto('about:blank');
  await forget();
  complaints = [];
  await page.goto(`https://pages.test/?fake=${scene}`);
  await page.getByRole('heading').first().waitFor();
  await use(page);
  expect(complaints).toEqual([]);
}

async function set_window(colorScheme: 'light' | 'dark', size: keyof typeof sizes) {
  const [width, height] = sizes[size];
  await page.setViewportSize({ width, height });
  await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
}

// As if the user had changed the settings and pulled at the window's corner.
export async function change_window(page: Page, language: 'zh' | 'en', theme: 'light' | 'dark', size: keyof typeof sizes) {
  await set_window(theme, size);
  await page.evaluate((language) => ((globalThis as any).stand_in.preferences.chosen_language = language), language);
  await page.waitForFunction((lang) => document.documentElement.lang.startsWith(lang), language);
  // The list folds or unfolds while the next picture is drawn.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  // Failures are explained anew.
  const other_language = language === 'zh' ? /^\P{Script=Han}+$/u : /\p{Script=Han}/u;
  await expect.poll(() => page.locator('[role=alert] p:first-child').filter({ hasText: other_language }).allInnerTexts()).toEqual([]);
}

// What keeps somebody out: against WCAG 2.2 AA, as far as a program can tell.
export async function barriers(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  const tags = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'];
  const { violations } = await page.evaluate((tags) => (globalThis as any).axe.run({ runOnly: tags }), tags);
  return violations.flatMap(({ id, nodes }: axe.Result) => nodes.map(({ html }) => `${id}: ${html.slice(0, 150)}`));
}

// What the user would drop on the window. Like the program, it gives captures by their paths, and models as
// selections for an import.
export function drop(page: Page, ...names: string[]) {
  const is_model = (name: string) => /(\.(ply|sog|spz|splat|ksplat)|^meta\.json)$/i.test(name);
  const captures = names.filter((name) => !is_model(name));
  const detail: FilesDropped = {
    paths: captures.map((name) => `/home/ann/${name}`),
    pathsAsModels: captures.map((displayName) => ({ selectionId: displayName, displayName })),
    others: false,
    models: names.filter(is_model).map((displayName) => ({ selectionId: '00000000-0000-4000-8000-000000000001', displayName })),
  };
  return page.evaluate((detail) => dispatchEvent(new CustomEvent('files-dropped', { detail })), detail);
}

// Whether what takes the program long goes on.
export function hold_work(page: Page, holds: boolean) {
  return page.evaluate((holds) => ((globalThis as any).stand_in.world.holds_work = holds), holds);
}

// What the user picks in the next dialogs for files and folders; nothing when they are closed.
export function will_pick(page: Page, ...paths: string[]) {
  return page.evaluate((paths) => ((globalThis as any).stand_in.world.chosen = paths), paths);
}

// What the page waits for in some scenes.
export function happen(page: Page, event: string) {
  return page.evaluate((event) => dispatchEvent(new Event(event)), event);
}

// What the program was asked, in its order.
export function calls(page: Page): Promise<{ name: string; args: any }[]> {
  return page.evaluate(() => (globalThis as any).stand_in.calls.filter(({ args }: any) => !(args instanceof ArrayBuffer)));
}

// The arguments of the latest call of a command.
export function sent(page: Page, command: string): Promise<any> {
  return page.evaluate((name) => (globalThis as any).stand_in.calls.findLast((call: any) => call.name === name)?.args, command);
}

// The first task of the stand-in changes, and the pages hear of it.
export function update_task(page: Page, change: Partial<TaskRecord> & { recent_events?: PipelineEvent[] }) {
  return page.evaluate((change) => {
    const { world, tell } = (globalThis as any).stand_in;
    tell(Object.assign(world.tasks[0], change));
  }, change);
}

// Red, green and blue at places of the picture, parts of its width and height.
export async function colours(page: Page, places: [number, number][]): Promise<number[][]> {
  const picture = (await page.locator('canvas').screenshot()).toString('base64');
  return page.evaluate(
    async ([picture, places]) => {
      const image = Object.assign(new Image(), { src: `data:image/png;base64,${picture}` });
      await image.decode();
      const { width, height } = image;
      const canvas = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d', { willReadFrequently: true })!;
      canvas.drawImage(image, 0, 0);
      return places.map(([x, y]) => [...canvas.getImageData(x * width, y * height, 1, 1).data.slice(0, 3)]);
    },
    [picture, places] as const,
  );
}

// With PICTURES=folder the tests leave a picture of each screen there.
export async function take_picture(page: Page, name: string) {
  const folder = process.env.PICTURES;
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  await page.screenshot({ path: `${folder}/${name}.png` });
}
