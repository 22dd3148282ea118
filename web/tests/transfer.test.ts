// Models on their way out of the program and into it. Encoders and decoders are the real ones.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { calls, drop, hold_work, sent, take_picture, update_task, use_browser, will_pick, with_window } from './window';

use_browser();

const tools = (page: Page) => page.getByRole('toolbar', { name: 'Tools' });

const sharing = (use: (page: Page) => Promise<void>) =>
  with_window({}, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await tools(page).waitFor();
    await page.keyboard.press('Control+e');
    await use(page);
  });

test('a model becomes a file, which is shown in its folder', () =>
  sharing(async (page) => {
    await take_picture(page, 'share');
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByRole('button', { name: 'Show in folder' }).click();
    const complete = await sent(page, 'complete_gaussian_model_export');
    expect(complete.validation).toEqual({ splatCount: 30_000, shBands: 1 });
    expect((await sent(page, 'reveal_file')).path).toMatch(/edit\.spz$/);
  }));

test('who has no file manager reads where the file is', () =>
  with_window({ scene: 'no_file_manager' }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await tools(page).waitFor();
    await page.keyboard.press('Control+e');
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByRole('button', { name: 'Show in folder' }).click();
    const refusal = page.getByText('No program here can open this folder.');
    await refusal.waitFor();
    await page.getByRole('button', { name: 'Other format' }).click();
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    expect(await refusal.count()).toBe(0); // that was told of the last one
  }));

test('a file from before the last changes says so', () =>
  sharing(async (page) => {
    await page.keyboard.press('Control+i');
    // What was deleted a moment ago is saved first.
    await page.getByRole('button', { name: 'SPZ' }).evaluate((button: HTMLElement) => {
      button.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete', bubbles: true }));
      button.click();
    });
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    expect((await sent(page, 'begin_gaussian_model_export')).editRevision).toBe(1);
    const is_old = page.getByText("doesn't have your latest changes");
    expect(await is_old.count()).toBe(0);
    await page.keyboard.press('Control+z');
    await is_old.waitFor();
    await page.getByRole('button', { name: 'Share again' }).click();
    await page.getByRole('button', { name: 'SPZ' }).waitFor();
  }));

test('a model that is shared before it is open is shared as it was left, and stays whole', () =>
  sharing(async (page) => {
    await page.keyboard.press('t');
    await page.getByText('Normal').click();
    await page.getByText('floating splats removed').waitFor();
    const facts = page.locator('.model header small').first();
    const tidied = await facts.innerText();
    await page.getByRole('button', { name: 'Settings' }).click();
    await hold_work(page, true);
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.keyboard.press('Control+e');
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByText('It begins when the model is open.').waitFor();
    expect(await page.getByRole('toolbar', { name: 'Tools' }).count()).toBe(0);
    await hold_work(page, false);
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    await tools(page).waitFor();
    expect(await facts.innerText()).toBe(tidied);
    expect((await calls(page)).filter(({ name }) => name === 'prepare_gaussian_preview')).toHaveLength(2);
  }));

test('whoever looks through models during an export takes the graphics card from none', () =>
  sharing(async (page) => {
    await hold_work(page, true);
    await page.getByRole('button', { name: 'SPZ' }).click();
    // Browsers forget the first of more than sixteen pictures, and say so.
    for (let model = 0; model < 18; ++model) {
      await page.getByRole('button', { name: 'Settings' }).click();
      await page.getByRole('option', { name: 'Garden pavilion' }).click();
      await page.getByText('This model opens when').waitFor();
    }
    await hold_work(page, false);
    await tools(page).waitFor();
  }));

test('a model that was exported and left is gone from memory', () =>
  sharing(async (page) => {
    const canvas = await page.evaluateHandle(() => new WeakRef(document.querySelector('canvas')!));
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    await page.getByRole('button', { name: 'Settings' }).click();
    const is_there = async () => {
      await page.requestGC();
      return canvas.evaluate((reference) => reference.deref() !== undefined);
    };
    await expect.poll(is_there).toBe(false);
  }));

test('who leaves a new model before it is open gets the file of one that stands upright', () =>
  with_window({ scene: 'askew' }, async (page) => {
    await hold_work(page, true);
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.keyboard.press('Control+e');
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByText('It begins when the model is open.').waitFor();
    await page.getByRole('button', { name: 'Settings' }).click();
    await hold_work(page, false);
    await expect.poll(() => sent(page, 'release_gaussian_preview')).toBeTruthy();
    const { transform } = await sent(page, 'begin_gaussian_model_export');
    expect(Math.hypot(...transform.rotation)).toBeGreaterThan(5);
    expect(await sent(page, 'save_gaussian_transform')).toMatchObject({ transform });
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await tools(page).waitFor();
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
  }));

test('a web page begins with what is on the screen, in the user’s language', () =>
  sharing(async (page) => {
    await hold_work(page, true);
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    const bar = page.getByRole('progressbar', { name: 'Web page' });
    await expect.poll(() => bar.getAttribute('aria-valuenow')).toBe('45');
    await hold_work(page, false);
    await page.getByText('preview.html').waitFor();
    const { view, locale } = await sent(page, 'begin_gaussian_html_export');
    expect(locale).toBe('en');
    expect(view.distance).toBeGreaterThan(0);
  }));

test('a cancelled export ends in the program too, and the next one begins', () =>
  sharing(async (page) => {
    await hold_work(page, true);
    await page.getByRole('button', { name: 'SOG' }).click();
    await page.getByRole('button', { name: 'Cancel' }).click();
    await hold_work(page, false);
    await page.getByRole('button', { name: 'Compressed PLY' }).click();
    await page.getByText('edit.compressed.ply').waitFor();
    expect(await sent(page, 'cancel_gaussian_model_export')).toBeTruthy();
  }));

test('nobody is offered to cancel the copy of the original, which the program makes in one go', () =>
  sharing(async (page) => {
    await will_pick(page);
    await page.getByRole('button', { name: 'Original PLY' }).click();
    await expect.poll(() => sent(page, 'choose_paths')).toBeDefined();
    await page.getByRole('button', { name: 'Original PLY' }).waitFor(); // nothing was made
    await will_pick(page, '/home/ann/original.ply');
    await hold_work(page, true);
    await page.getByRole('button', { name: 'Original PLY' }).click();
    await page.getByRole('progressbar', { name: 'Original PLY' }).waitFor();
    await take_picture(page, 'share-original');
    expect(await page.getByRole('button', { name: 'Cancel' }).count()).toBe(0);
    await hold_work(page, false);
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
  }));

test('the menu beside it opens over what can be shared', () =>
  sharing(async (page) => {
    await page.getByRole('button', { name: 'Web page' }).waitFor();
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Details' }).click();
    await page.getByRole('dialog').waitFor();
  }));

test('another model opens when the export has ended, and so does the exported one', () =>
  sharing(async (page) => {
    await page.getByRole('button', { name: 'Video' }).click();
    await page.getByRole('button', { name: 'Make the video' }).click();
    await page.getByRole('progressbar', { name: 'Video' }).waitFor();
    for (const name of ['Blue vase', 'Garden pavilion']) {
      await page.getByRole('option', { name }).click();
      await page.getByRole('heading', { name }).waitFor();
      await page.getByText('“Garden pavilion” is being exported.').waitFor();
    }
    expect(await sent(page, 'release_gaussian_preview')).toBeUndefined();
    await page.getByRole('button', { name: 'Cancel the export' }).click();
    await tools(page).waitFor();
    expect(await sent(page, 'release_gaussian_preview')).toBeTruthy();
  }));

test('who looks elsewhere sees in the list how far an export is, and finds what it has made', () =>
  sharing(async (page) => {
    const row = page.getByRole('option', { name: 'Garden pavilion' });
    await hold_work(page, true);
    await page.getByRole('button', { name: 'SPZ' }).click();
    await page.getByRole('button', { name: 'Settings' }).click();
    await row.getByText('Making: SPZ').waitFor();
    await take_picture(page, 'export-in-list');
    await hold_work(page, false);
    await page.getByRole('status').getByText('Garden pavilion: SPZ is ready').waitFor({ state: 'attached' });
    await row.getByText('SPZ is ready').click();
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    await row.getByText('282,409').waitFor();
  }));

test('before a video is made its way is seen in its own frame', () =>
  sharing(async (page) => {
    await page.getByRole('button', { name: 'Video' }).click();
    await page.getByRole('radio', { name: 'Upright' }).click();
    await take_picture(page, 'film');
    await page.getByRole('button', { name: 'Make the video' }).click();
    await page.getByRole('progressbar', { name: 'Video' }).waitFor();
    await page.getByRole('button', { name: 'Cancel' }).click();
    await tools(page).waitFor();
    expect(await sent(page, 'begin_gaussian_video_export')).toMatchObject({ orientation: 'portrait' });
    expect(await sent(page, 'cancel_gaussian_video_export')).toBeTruthy();
  }));

test('who leaves a model on the way of its video finds it seen as before', () =>
  sharing(async (page) => {
    const view = async () => {
      await page.getByRole('button', { name: 'Web page' }).click();
      await page.getByText('preview.html').waitFor();
      await page.getByRole('button', { name: 'Another format' }).click();
      const { yaw, target } = (await sent(page, 'begin_gaussian_html_export')).view;
      return [yaw, ...target].map((value: number) => value.toFixed(3));
    };
    const before = await view();
    await page.getByRole('button', { name: 'Video' }).click();
    await page.waitForTimeout(2000); // its way is shown after a moment
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await tools(page).waitFor();
    await page.getByRole('button', { name: 'Share' }).click();
    expect(await view()).toEqual(before);
  }));

test('a model that is dropped on the window opens, and captures that came with it wait', () =>
  with_window({}, async (page) => {
    await drop(page, 'old-mill.splat', 'courtyard-walk.mp4');
    await page.getByRole('heading', { name: 'old-mill' }).waitFor();
    await tools(page).waitFor();
    await page.getByTitle('Captures wait here').waitFor();
    await page.getByRole('button', { name: 'New model' }).click();
    await page.getByText('courtyard-walk.mp4').waitFor();
    await page.getByRole('button', { name: 'Open a model…' }).click();
    await page.getByRole('heading', { name: 'Open a model' }).waitFor();
  }));

test('that a model is being made is told on a waiting one only as long as it is true', () =>
  with_window({ scene: 'running' }, async (page) => {
    await drop(page, 'old-mill.splat');
    const told = page.getByRole('alert').getByText('Another model is being made.');
    await told.waitFor();
    await drop(page, 'old-mill.splat'); // the first goes on waiting
    await expect.poll(() => told.count()).toBe(2);
    await update_task(page, { status: 'cancelled' });
    await expect.poll(() => told.count()).toBe(0);
    await page.getByRole('button', { name: 'Open', exact: true }).first().click();
    await page.getByRole('button', { name: 'Show it' }).waitFor();
  }));

test('each model of a folder is opened, or says why not', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Open a model' }).click();
    await page.getByRole('button', { name: 'Folder…' }).click();
    await page.getByRole('button', { name: 'Open all 3' }).waitFor();
    await page.getByRole('button', { name: 'Open', exact: true }).first().dblclick(); // "Cancel" appears in its place
    await page.getByRole('region', { name: 'statue' }).getByRole('button', { name: 'Show it' }).waitFor();
    await page.getByRole('button', { name: 'Open all 2' }).click();
    await page.getByRole('region', { name: 'broken' }).getByRole('alert').waitFor();
    await take_picture(page, 'import');
    await page.getByRole('option', { name: /statue.*131,072/ }).waitFor();
    await page.getByRole('option', { name: /old-mill.*20,000/ }).waitFor();
  }));

test('a model that waits for others can be taken back', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Open a model' }).click();
    await page.getByRole('button', { name: 'Folder…' }).click();
    await hold_work(page, true);
    await page.getByRole('button', { name: 'Open all 3' }).click();
    const last = page.getByRole('region', { name: 'broken' });
    await last.getByRole('button', { name: 'Cancel' }).click();
    await last.getByRole('button', { name: 'Open' }).waitFor();
    await hold_work(page, false);
    await page.getByRole('region', { name: 'old-mill' }).getByRole('button', { name: 'Show it' }).waitFor();
    expect(await last.getByRole('alert').count()).toBe(0);
  }));

test('where models are opened a dropped folder is looked through for them', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Open a model' }).click();
    await drop(page, 'my-models');
    await page.getByRole('button', { name: 'Open all 3' }).waitFor();
    await page.getByRole('button', { name: 'Remove broken' }).click();
    await page.getByRole('button', { name: 'Open all 2' }).waitFor();
  }));

test('what is no file here is not taken without a word', () =>
  with_window({}, async (page) => {
    const detail = { paths: [], models: [], pathsAsModels: [], others: true };
    await page.evaluate((detail) => dispatchEvent(new CustomEvent('files-dropped', { detail })), detail);
    await page.getByRole('alert').getByText('no file on this computer').waitFor();
  }));

test('models that wait to be opened are still there when another was added', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Open a model' }).click();
    await page.getByRole('button', { name: 'Folder…' }).click();
    await page.getByRole('button', { name: 'Open all 3' }).waitFor();
    await page.getByRole('button', { name: 'File…' }).click();
    await page.getByRole('heading', { name: 'old-mill' }).waitFor();
    await page.keyboard.press('Control+n');
    await page.getByRole('button', { name: 'Open a model' }).click();
    await page.getByRole('button', { name: 'Open all 3' }).waitFor();
  }));
