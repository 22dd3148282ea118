// A finished model under the user's hand: the stand-in gives one, and keeps what is saved.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { calls, colours, sent, take_picture, use_browser, with_window } from './window';

use_browser();

const with_model = (use: (page: Page) => Promise<void>, scene = '') =>
  with_window({ scene }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await use(page);
  });

const splats = async (page: Page) => Number((await page.locator('.model header small').first().innerText()).replace(/ .*|,/g, ''));
const saved = (page: Page) => page.getByRole('status').getByText('Saved', { exact: true }).waitFor();

// What the program answers to a command from now on; null when it carries it out again.
const refuse = (page: Page, command: string, why: unknown) =>
  page.evaluate(
    ([command, why]) => {
      const { refusals } = (globalThis as any).stand_in.model;
      if (why) refusals[command] = why;
      else delete refusals[command];
    },
    [command, why] as const,
  );
const export_runs = { refused: '已有导出正在进行', names: ['export_runs'] };

async function drag(page: Page, places: [number, number][], button: 'left' | 'right' = 'left') {
  const { x, y, width, height } = (await page.locator('canvas').boundingBox())!;
  const at = ([right, down]: [number, number]) => [x + right * width, y + down * height] as const;
  await page.mouse.move(...at(places[0]!));
  await page.mouse.down({ button });
  for (const place of places) await page.mouse.move(...at(place), { steps: 3 });
  await page.mouse.up({ button });
}

const red = ([r, g, b]: number[]) => r! > 2 * g! && r! > 2 * b!;
const yellow = ([r, g, b]: number[]) => r! > 2 * b! && g! > 2 * b!;
const blue = ([r, g, b]: number[]) => b! > 1.5 * r! && b! > 1.3 * g!;
const dark = (colour: number[]) => Math.max(...colour) < 60;

// As the capture was taken: upright, from before it.
async function shows_scene(page: Page) {
  const [box, letter, ball, sky] = await colours(page, [[0.28, 0.55], [0.468, 0.55], [0.7, 0.45], [0.1, 0.1]]);
  return red(box!) && yellow(letter!) && blue(ball!) && dark(sky!);
}

test('a model opens upright where its capture was taken, the nearest things in front', () =>
  with_model(async (page) => {
    await take_picture(page, 'model');
    await expect.poll(() => shows_scene(page)).toBe(true);
    // The graphics card goes away for a moment, as after a sleep.
    await page.evaluate(async () => {
      const canvas = document.querySelector('canvas')!;
      const card = canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!;
      const lost = new Promise((done) => canvas.addEventListener('webglcontextlost', done));
      card.loseContext();
      await lost;
      setTimeout(() => card.restoreContext());
    });
    const readings = async () => (await calls(page)).filter(({ name }) => name === 'prepare_gaussian_preview').length;
    await expect.poll(readings).toBe(2);
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await expect.poll(() => shows_scene(page)).toBe(true);
  }));

test('a careless drag is easily taken back, and nobody finds it again', () =>
  with_model(async (page) => {
    await expect.poll(() => shows_scene(page)).toBe(true);
    const get_lost = async () => {
      await drag(page, [[0.3, 0.8], [0.6, 0.1]]);
      await expect.poll(() => shows_scene(page)).toBe(false);
    };
    const ways_back = [
      () => page.getByRole('button', { name: 'First view' }).click(),
      () => page.keyboard.press('h'),
      async () => {
        await page.getByRole('button', { name: 'View: Perspective' }).click();
        await page.getByRole('menuitemradio', { name: 'Perspective' }).click();
      },
      async () => {
        await page.getByRole('button', { name: 'Settings' }).click();
        await page.getByRole('option', { name: 'Garden pavilion' }).click();
        await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
      },
    ];
    for (const go_back of ways_back) {
      await get_lost();
      await go_back();
      await expect.poll(() => shows_scene(page)).toBe(true);
    }
    const place = async () => (await page.getByRole('button', { name: 'First view' }).boundingBox())!.x;
    const before = await place();
    await page.getByRole('button', { name: 'View: Perspective' }).click();
    await page.getByRole('menuitemradio', { name: 'Top' }).click();
    await page.getByRole('button', { name: 'View: Top' }).waitFor();
    expect(await place()).toBe(before);
    await page.keyboard.press('h');
    await page.getByRole('button', { name: 'View: Perspective' }).waitFor();
    await expect.poll(() => shows_scene(page)).toBe(true);
  }));

// Takes a handle as soon as it stands still.
async function pull(page: Page, handle: string, right: number, down: number) {
  await page.locator(handle).hover();
  const { x, y, width, height } = (await page.locator(handle).boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + right, y + height / 2 + down, { steps: 4 });
  await page.mouse.up();
}

test('splats are selected, deleted and brought back, and all of that is saved', () =>
  with_model(async (page) => {
    const all = await splats(page);
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.getByText(/\d selected/).waitFor();
    await take_picture(page, 'model-select');
    const selected = Number((await page.getByText(/\d selected/).innerText()).replace(/\D/g, ''));
    expect(selected).toBeGreaterThan(100);
    await page.getByRole('slider', { name: 'Size' }).press('ArrowRight');
    await page.keyboard.press('Delete');
    expect(await splats(page)).toBe(all - selected);
    await saved(page);
    expect((await sent(page, 'begin_gaussian_edit_save')).editState).toEqual({ crop: null, baseRevision: 0 });

    await page.keyboard.press('Control+z');
    expect(await splats(page)).toBe(all);
    await page.getByText(`${selected.toLocaleString('en-US')} selected`).waitFor();
    await saved(page);
    expect((await sent(page, 'begin_gaussian_edit_save')).editState.baseRevision).toBe(1);
    await page.keyboard.press('Control+Shift+z');
    await saved(page);
    const mask = await page.evaluate(() => (globalThis as any).stand_in.model.editing);
    expect(mask).toMatchObject({ revision: 3, deletedCount: selected });

    await page.keyboard.press('Control+z');
    await page.keyboard.press('Escape'); // lets go of them, and only then of the tool
    expect(await page.getByText(/\d selected/).count()).toBe(0);
    await page.getByText('Drag: it reaches').waitFor();

    // With another tool the same movement turns the model.
    await page.keyboard.press('v');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('s');
    await page.getByText('Drag: it reaches').waitFor();
  }));

test('a side of the crop is dragged, and the rest is cut off', () =>
  with_model(async (page) => {
    const all = await splats(page);
    await page.keyboard.press('c');
    await page.getByText('Sphere').click();
    await page.getByText('Keep outside').click(); // something is cut out, and something left
    expect(await splats(page)).toBeLessThan(all * 0.99);
    expect(await splats(page)).toBeGreaterThan(all / 100);
    await take_picture(page, 'model-crop-outside');
    await page.getByRole('button', { name: 'Remove crop' }).click();
    await page.getByText('Box').click();
    await pull(page, '.side-plus-x', 120, 0);
    await saved(page);
    await take_picture(page, 'model-crop');
    const left = await splats(page);
    expect(left).toBeLessThan(all * 0.99);
    const { editState } = await sent(page, 'begin_gaussian_edit_save');
    expect(editState.crop).toMatchObject({ kind: 'box', inverted: false });
    await page.getByText('Keep outside').click();
    expect(await splats(page)).toBe(all - left);

    // The same by keyboard: each arrow moves a side to where it points, here seen from behind.
    await page.getByText('Keep inside').click();
    const side = page.getByRole('slider', { name: 'Right side' });
    const before = await side.getAttribute('aria-valuenow');
    for (let i = 0; i < 5; ++i) await side.press('ArrowRight');
    expect(await splats(page)).toBeLessThan(left);
    for (let i = 0; i < 5; ++i) await side.press('ArrowLeft');
    expect(await side.getAttribute('aria-valuenow')).toBe(before);
  }));

test('tidying keeps the crop and what the user has deleted, and brings back only what it has taken', () =>
  with_model(async (page) => {
    const deleted_count = () => page.evaluate(() => (globalThis as any).stand_in.model.editing.deletedCount);
    await page.keyboard.press('c');
    await pull(page, '.side-plus-x', 120, 0);
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('Delete');
    await saved(page);
    const [left, by_hand] = [await splats(page), await deleted_count()];
    await page.keyboard.press('t');
    const place = async () => (await page.getByRole('radio', { name: 'Normal' }).boundingBox())!.x;
    const before = await place();
    await page.getByText('Normal').click();
    await page.getByText('floating splats removed').waitFor();
    expect(Math.abs((await place()) - before)).toBeLessThan(2); // it is still under the mouse
    await take_picture(page, 'model-tidy');
    const tidied = await splats(page);
    expect(tidied).toBeLessThan(left);
    await saved(page);
    expect((await sent(page, 'begin_gaussian_edit_save')).editState.crop.kind).toBe('box');
    expect(await deleted_count()).toBeGreaterThan(by_hand);

    // Who looks at something else can still undo it.
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    expect(await splats(page)).toBe(tidied);
    await page.keyboard.press('t');
    await page.getByText('Off', { exact: true }).click();
    await expect.poll(() => splats(page)).toBe(left);
    for (const _ of 'four') await page.keyboard.press('Control+z'); // off, tidied, deleted, selected
    expect(await splats(page)).toBeGreaterThan(left);
    await page.keyboard.press('Control+z');
    expect(await splats(page)).toBe(60_000);
  }));

test('how a model was tidied is still known after a deletion that was undone', () =>
  with_model(async (page) => {
    const all = await splats(page);
    await page.keyboard.press('t');
    await page.getByText('Normal').click();
    await page.getByText('floating splats removed').waitFor();
    const tidied = await splats(page);
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('Delete');
    await saved(page);
    await page.keyboard.press('Control+z');
    await saved(page);
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    expect(await splats(page)).toBe(tidied);
    await page.keyboard.press('t');
    expect(await page.getByRole('radio', { name: 'Normal' }).getAttribute('aria-checked')).toBe('true');
    await page.getByText('Off', { exact: true }).click();
    await expect.poll(() => splats(page)).toBe(all);
  }));

test('who tidies while an export reads the model is told to wait, and it is done afterwards', () =>
  with_model(async (page) => {
    const all = await splats(page);
    await refuse(page, 'apply_gaussian_cleanup', export_runs);
    await page.keyboard.press('t');
    await page.getByText('Normal').click();
    await page.getByText('Tidying when the export is done.').waitFor();
    expect(await splats(page)).toBe(all);
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Add captures…' }).click();
    await page.getByRole('alert').getByText('A model is being exported').waitFor();
    await take_picture(page, 'refusal');
    await refuse(page, 'apply_gaussian_cleanup', null);
    await page.getByText('floating splats removed').waitFor();
  }));

test('what is deleted while an export reads the model is saved afterwards', () =>
  with_model(async (page) => {
    await refuse(page, 'begin_gaussian_edit_save', export_runs);
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('Delete');
    await expect.poll(() => sent(page, 'begin_gaussian_edit_save')).toBeDefined();
    await refuse(page, 'begin_gaussian_edit_save', null);
    await saved(page);
    expect(await page.evaluate(() => (globalThis as any).stand_in.model.editing.revision)).toBe(1);
  }));

test('a capture that lies askew is placed upright when it is first opened, and only then', () =>
  with_model(async (page) => {
    await expect.poll(() => shows_scene(page)).toBe(true);
    await saved(page);
    const placed = (await sent(page, 'save_gaussian_transform')).transform;
    expect(Math.hypot(...(placed.rotation as [number, number, number]))).toBeGreaterThan(20);
    await page.keyboard.press('p');
    await page.getByLabel('Rotation x').fill('0');
    await page.getByLabel('Rotation x').press('Enter');
    await page.getByRole('button', { name: 'Reset' }).click();
    await saved(page);
    expect((await sent(page, 'save_gaussian_transform')).transform).toEqual(placed);

    for (const axis of ['x', 'y', 'z']) {
      await page.getByLabel(`Rotation ${axis}`).fill('0');
      await page.getByLabel(`Rotation ${axis}`).press('Enter');
    }
    await saved(page);
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await page.keyboard.press('p');
    expect(await page.getByLabel('Rotation x').inputValue()).toBe('0');
  }, 'askew'));

test('who has cropped a model before it was placed upright gets the box back', () =>
  with_model(async (page) => {
    const kept = await splats(page);
    expect(kept).toBeLessThan(60_000);
    await page.keyboard.press('c');
    const remove = page.getByRole('button', { name: 'Remove crop' });
    expect(await remove.isDisabled()).toBe(true);
    await page.keyboard.press('Control+z');
    expect(await splats(page)).toBe(kept);
    await remove.click();
    expect(await splats(page)).toBe(60_000);
  }, 'askew_and_cropped'));

test('a tool that needs more room gives the view back', () =>
  with_model(async (page) => {
    await expect.poll(() => shows_scene(page)).toBe(true);
    for (const tool of ['c', 'p']) await page.keyboard.press(tool);
    await expect.poll(() => shows_scene(page)).toBe(false);
    // What is made meanwhile begins with the user's own view.
    await page.keyboard.press('Control+e');
    await page.getByRole('button', { name: 'Web page' }).click();
    await page.getByText('preview.html').waitFor();
    expect((await sent(page, 'begin_gaussian_html_export')).view.distance).toBeLessThan(9);
    await page.keyboard.press('Control+e');
    await page.keyboard.press('v');
    await expect.poll(() => shows_scene(page)).toBe(true);
  }));

test('a model is placed by numbers and by its handles', () =>
  with_model(async (page) => {
    await page.keyboard.press('p');
    await page.getByLabel('Rotation y').fill('30');
    await page.getByLabel('Rotation y').press('Enter');
    await saved(page);
    expect((await sent(page, 'save_gaussian_transform')).transform).toEqual({ position: [0, 0, 0], rotation: [0, 30, 0], scale: 1 });
    await pull(page, '.move-y', 0, -40);
    await saved(page);
    await take_picture(page, 'model-place');
    const { transform } = await sent(page, 'save_gaussian_transform');
    expect(transform.position[1]).toBeGreaterThan(0.1);
    expect([transform.position[0], transform.rotation[1]]).toEqual([0, 30]);
  }));

test('a video shows the model without what is selected', () =>
  with_model(async (page) => {
    const places = Array.from({ length: 200 }, (_, i): [number, number] => [((i % 20) + 0.5) / 20, (Math.floor(i / 20) + 0.5) / 10]);
    const has_blue = async () => (await colours(page, places)).some(blue);
    await expect.poll(has_blue).toBe(true);
    await page.keyboard.press('Control+i');
    await expect.poll(has_blue).toBe(false);
    await page.keyboard.press('Control+e');
    await page.getByRole('button', { name: 'Video' }).click();
    await expect.poll(has_blue).toBe(true);
    await page.getByRole('button', { name: 'Cancel' }).click();
    await expect.poll(has_blue).toBe(false);
  }));

test('an open menu and a question have the keys for themselves', () =>
  with_model(async (page) => {
    const select = page.getByRole('button', { name: 'Select', exact: true });
    await select.click();
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.getByText(/\d selected/).waitFor();
    await page.getByRole('button', { name: 'More' }).click();
    await page.keyboard.press('Escape');
    expect(await page.getByRole('menu').count()).toBe(0);

    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Delete…' }).click();
    await page.getByText('It goes to the trash').click();
    for (const key of ['Delete', 'c', 'Control+n', 'Escape']) await page.keyboard.press(key);
    expect(await page.getByRole('dialog').count()).toBe(0);
    expect(await select.getAttribute('aria-pressed')).toBe('true');
    expect(await page.getByText(/\d selected/).count()).toBe(1);
  }));

test('a model that few pictures joined says so', () =>
  with_window({}, async (page) => {
    await page.getByRole('option', { name: 'Old lime tree' }).click();
    await page.getByText('52% of the pictures joined').waitFor();
  }));

test('models that are clicked quickly are opened one after the other, and the last one stays', () =>
  with_window({}, async (page) => {
    for (const name of ['Garden pavilion', 'Old lime tree', 'Blue vase']) await page.getByRole('option', { name }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await page.getByRole('heading', { name: 'Blue vase' }).waitFor();
    const opened = new Set<string>();
    for (const { name, args } of await calls(page)) {
      if (name === 'release_gaussian_preview') opened.delete(args.projectId);
      if (name === 'prepare_gaussian_preview') opened.add(args.projectId);
      expect(opened.size).toBeLessThan(2);
    }
    expect(opened.size).toBe(1);
  }));

test('what another program has saved meanwhile is told, and nothing is lost', () =>
  with_model(async (page) => {
    const all = await splats(page);
    await page.evaluate(() => (globalThis as any).stand_in.model.editing.revision = 7);
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('Delete');
    const left = await splats(page);
    await page.getByRole('button', { name: 'Open again' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    expect(await splats(page)).toBe(all);
    await page.getByRole('button', { name: 'Redo' }).click();
    expect(await splats(page)).toBe(left);
    await saved(page);
    expect((await sent(page, 'begin_gaussian_edit_save')).editState.baseRevision).toBe(7);
  }));

test('what was kept of a half-open model takes no deletion away, and what else was done is saved', () =>
  with_model(async (page) => {
    await page.keyboard.press('s');
    await drag(page, [[0.45, 0.3], [0.55, 0.35]]);
    await page.keyboard.press('Delete');
    await saved(page);
    const left = await splats(page);
    await page.getByRole('button', { name: 'Settings' }).click();
    await expect.poll(() => sent(page, 'release_gaussian_preview')).toBeDefined();
    await page.evaluate(async () => {
      const { world, model } = (globalThis as any).stand_in;
      const request = indexedDB.open('unsaved', 1);
      await new Promise((opened) => (request.onsuccess = opened));
      const store = request.result.transaction('of-models', 'readwrite').objectStore('of-models');
      ++model.editing.revision; // by another program, or this one would still know what it has done
      const placement = { position: [1, 2, 3], rotation: [0, 0, 0], scale: 1 };
      const state = { deleted: new Uint8Array(), crop: null, placement, tidied: null, revision: model.editing.revision };
      const kept = store.put(state, world.projects[0].id);
      await new Promise((done) => (kept.onsuccess = done));
    });
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await saved(page);
    expect(await splats(page)).toBe(left);
    expect((await sent(page, 'save_gaussian_transform')).transform.position).toEqual([1, 2, 3]);
  }));

test('damaged edits can be reset', () =>
  with_window({ scene: 'damaged_edits' }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('button', { name: 'Reset edits' }).waitFor();
    await take_picture(page, 'model-damaged');
    await page.getByRole('button', { name: 'Reset edits' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
  }));

test('a model whose file has changed opens, and says so', () =>
  with_window({ scene: 'damaged_model' }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    await page.getByRole('button', { name: 'Details' }).click();
    await page.getByRole('dialog').getByText('final.ply has changed since the model was made').waitFor();
    await take_picture(page, 'model-changed');
  }));

test('a model from elsewhere that has moved is found again, also after a wrong choice', () =>
  with_window({ scene: 'moved_model' }, async (page) => {
    await refuse(page, 'relink_imported_project', '文件中没有高斯模型。');
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('button', { name: 'Find it…' }).click();
    await page.getByText('There is no splat model in this file.').waitFor();
    await refuse(page, 'relink_imported_project', null);
    await page.getByRole('button', { name: 'Find it…' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
  }));

test('a model from elsewhere whose copy is lost is decoded once more', () =>
  with_window({ scene: 'lost_copy' }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    expect(await sent(page, 'complete_gaussian_import')).toMatchObject({ request: { splatCount: 20_000 } });
  }));

test('a model that is left before it was drawn keeps its picture', () =>
  with_window({}, async (page) => {
    const picture = page.getByRole('option', { name: 'Garden pavilion' }).locator('img');
    await picture.waitFor();
    await page.evaluate(
      () =>
        new Promise<void>((left) => {
          const look = new MutationObserver(() => {
            if (!document.querySelector('canvas:not(.hidden)')) return;
            look.disconnect();
            [...document.querySelectorAll('button')].find((button) => button.textContent!.includes('Settings'))!.click();
            left();
          });
          look.observe(document, { subtree: true, childList: true, attributes: true });
          document.querySelector<HTMLElement>('[role=option]')!.click();
        }),
    );
    await expect.poll(() => sent(page, 'release_gaussian_preview')).toBeDefined();
    const brightest = await picture.evaluate(async (image: HTMLImageElement) => {
      await image.decode();
      const canvas = Object.assign(document.createElement('canvas'), { width: 8, height: 8 });
      const context = canvas.getContext('2d')!;
      context.drawImage(image, 0, 0, 8, 8);
      return Math.max(...context.getImageData(0, 0, 8, 8).data.filter((_, at) => at % 4 < 3));
    });
    expect(brightest).toBeGreaterThan(20);
  }));

test('nothing is kept of a model that is deleted while it is open, until it comes back from the trash', () =>
  with_model(async (page) => {
    const project = await page.evaluate(() => (globalThis as any).stand_in.world.projects[0]);
    const { id } = project;
    const kept = () =>
      page.evaluate(async () => {
        const asked = <Result>(request: IDBRequest<Result>) =>
          new Promise<Result>((done) => (request.onsuccess = () => done(request.result)));
        const keys_in = async (name: string) => {
          const databases = await indexedDB.databases(); // who opens one first has to fill it
          if (!databases.some((each) => each.name === name)) return [];
          const database = await asked(indexedDB.open(name, 1));
          return asked(database.transaction('of-models').objectStore('of-models').getAllKeys());
        };
        return keys_in('pictures');
      });
    await expect.poll(kept).toContain(id);
    await page.getByRole('option', { name: 'Garden pavilion' }).press('Delete');
    await page.getByRole('button', { name: 'Delete', exact: true }).click();
    await expect.poll(() => sent(page, 'release_gaussian_preview')).toBeDefined();
    await expect.poll(kept).not.toContain(id);

    await page.evaluate((project) => {
      const { world, tell } = (globalThis as any).stand_in;
      world.projects.unshift(project);
      tell(Object.assign(world.tasks.at(-1), { status: 'interrupted' })); // the list is read anew
    }, project);
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await expect.poll(kept).toContain(id);
  }));

test('a model tells what it was made of, and what went wrong', () =>
  with_window({}, async (page) => {
    await page.getByRole('option', { name: 'Old lime tree' }).click();
    const details = page.getByRole('dialog', { name: 'Details' });
    await page.getByRole('button', { name: 'Details' }).click();
    await details.getByText('Some captures are not part of the model: meadow.mp4.').waitFor();
    await take_picture(page, 'details');
    await page.keyboard.press('Escape');
    await page.getByRole('option', { name: 'Blue vase' }).click();
    expect(await page.getByRole('button', { name: 'Details' }).count()).toBe(0);
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Details' }).click();
    await details.getByText('Blue vase.mp4').waitFor();
  }));

test('models are saved and open when the browser has closed what the window remembers', () =>
  with_model(async (page) => {
    const browser = await page.context().newCDPSession(page);
    await browser.send('Storage.clearDataForOrigin', { origin: 'https://pages.test', storageTypes: 'indexeddb' });
    await page.keyboard.press('Control+i');
    await page.keyboard.press('Delete');
    await expect.poll(() => sent(page, 'commit_gaussian_edit_save')).toBeTruthy();
    await saved(page);
    await page.getByRole('option', { name: 'Blue vase' }).click();
    await page.getByRole('heading', { name: 'Blue vase' }).waitFor();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
  }));
