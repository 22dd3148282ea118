// From a drop to a model, as people do it.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { TaskError } from '../src/program/records';
import { calls, drop, happen, sent, take_picture, update_task, use_browser, with_window } from './window';

use_browser();

test('a dropped video tells what it is and how long it takes, and becomes a running generation', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await drop(page, 'courtyard-walk.mp4');
    await page.getByText('2 min 14 s · 3840 × 2160 · 402 pictures will be used').waitFor();
    await page.getByText('about 35 min').waitFor();
    await page.getByText('Fast', { exact: true }).click();
    await page.getByText('268 pictures will be used').waitFor();
    await page.getByText('More options').click();
    await page.getByLabel('Pictures per second of video').selectOption('1');
    await page.getByText('134 pictures will be used').waitFor();
    await page.getByRole('button', { name: 'Generate' }).evaluate((button: HTMLElement) => {
      button.click();
      // Who asks for the same page once more hasn't left it.
      dispatchEvent(new KeyboardEvent('keydown', { key: 'n', ctrlKey: true }));
    });
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await page.getByRole('heading', { name: 'courtyard-walk' }).waitFor();

    const request = await sent(page, 'start_gui_inputs');
    expect(request).toMatchObject({
      quality: 'fast',
      generationPolicy: { version: 7, autoRetryEnabled: true },
      gpuSelection: { localDeviceId: 'geforce-4070' },
      inputs: { items: [{ source: { kind: 'video' }, identity: 'identity of courtyard-walk.mp4' }] },
    });
    // What was dropped is used up.
    await page.keyboard.press('Control+n');
    await page.getByText('Drop a video or photos here').waitFor();
  }));

test('what an upright phone has taken is told as it is seen', () =>
  with_window({}, async (page) => {
    await drop(page, 'upright.mp4', 'upright-photos');
    await page.getByText('1080 × 1920').waitFor();
    await page.getByText('3024 × 4032').waitFor();
  }));

test('questions are asked on the card that they are about, and generating waits for the answers', () =>
  with_window({}, async (page) => {
    await drop(page, 'detail-photos', 'few-photos', 'insta.mp4');
    const generate = page.getByRole('button', { name: 'Generate' });
    await page.getByText('Please answer the questions above first.').waitFor();
    await generate.click();
    expect(await sent(page, 'start_gui_inputs')).toBeUndefined();
    expect(await page.evaluate(() => document.activeElement?.textContent?.trim())).toBe('Ordered');
    expect(await page.locator('.missed').count()).toBe(3);
    await take_picture(page, 'questions-missed');

    await page.getByRole('region', { name: 'detail-photos' }).getByRole('radio', { name: 'Unordered' }).click();
    await page.getByRole('region', { name: 'few-photos' }).getByRole('checkbox').check();
    await page.getByRole('region', { name: 'insta.mp4' }).getByRole('radio', { name: 'Panorama video' }).click();
    await page.getByText('You can stop at any time').waitFor();
    await generate.click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect((await sent(page, 'start_gui_inputs')).inputs.items).toMatchObject([
      { imageMatchingStrategy: 'exhaustive', confirmedImageOrder: true },
      { confirmedSmallImages: true },
      { projection: 'equirectangular' },
    ]);
  }));

test('a capture that fails says why on its own card, and the others can be used', () =>
  with_window({}, async (page) => {
    await drop(page, 'broken.mp4', 'courtyard-walk.mp4');
    await page.getByRole('region', { name: 'broken.mp4' }).getByRole('alert').getByText("can't be read").waitFor();
    // Who has copied it once more drops it again.
    const looks = async () =>
      (await calls(page)).filter(({ name, args }) => name === 'classify_generation_paths' && args.paths[0].endsWith('broken.mp4')).length;
    expect(await looks()).toBe(1);
    await drop(page, 'broken.mp4', 'courtyard-walk.mp4');
    await expect.poll(looks).toBe(2);
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect((await sent(page, 'start_gui_inputs')).inputs.items).toHaveLength(1);
  }));

test('files that have changed are looked at again', () =>
  with_window({ scene: 'changed_files' }, async (page) => {
    await drop(page, 'courtyard-walk.mp4');
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByText('The files have changed.').waitFor();
    await page.getByRole('button', { name: 'Look again' }).click();
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
  }));

test('captures are added to a finished model with its own two questions', () =>
  with_window({}, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Add captures…' }).click();
    await page.getByRole('heading', { name: 'Add captures to Garden pavilion' }).waitFor();
    await drop(page, 'courtyard-walk.mp4');
    await page.getByRole('radio', { name: 'Same' }).click();
    await page.getByRole('radio', { name: 'Preserve the original result' }).check();
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect(await sent(page, 'start_gui_inputs')).toMatchObject({
      sourceProjectId: '00000000-0000-4000-8000-000000000000',
      reshootOptions: {
        condition: 'good',
        sourceIdentity: 'model at revision 0',
        inputIdentity: '["identity of courtyard-walk.mp4"]',
      },
      inputs: { items: [{ cameraRelation: 'same', confirmedSmallImages: true }] },
    });
  }));

test('captures are added to a model as it is now, however often it has changed', () =>
  with_window({}, async (page) => {
    const changes = () => page.evaluate(() => void ++(globalThis as any).stand_in.model.editing.revision);
    const add_captures = async () => {
      await page.getByRole('option', { name: 'Garden pavilion' }).click();
      await page.getByRole('button', { name: 'More' }).click();
      await page.getByRole('menuitem', { name: 'Add captures…' }).click();
      await page.getByRole('heading', { name: 'Add captures' }).waitFor();
    };
    await add_captures();
    await drop(page, 'courtyard-walk.mp4');
    await page.getByText('High', { exact: true }).click();
    await page.getByRole('radio', { name: 'Same' }).click();
    await page.getByRole('radio', { name: 'Preserve the original result' }).check();
    await changes();
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Look again' }).click();
    await changes();
    await add_captures();
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect(await sent(page, 'start_gui_inputs')).toMatchObject({ quality: 'high', reshootOptions: { condition: 'good' } });
  }));

test('an addition that has failed is begun anew as an addition', () =>
  with_window({ scene: 'unconnected_addition' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'New with more pictures' }).waitFor();
    expect(await page.locator('li.done').allInnerTexts()).toHaveLength(3); // the cameras have found no place
    await page.getByRole('button', { name: 'New with more pictures' }).click();
    await page.getByRole('heading', { name: 'Add captures to Garden pavilion' }).waitFor();
    await page.getByRole('region', { name: 'Courtyard walk.mp4' }).waitFor();
  }));

test('who tries again finds all that was said before, and nothing that waits for something else', () =>
  with_window({ scene: 'with_wishes' }, async (page) => {
    await drop(page, 'harbour.mp4');
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'New with more pictures' }).click();
    await page.getByText('1.5 pictures per second').waitFor();
    expect(await page.getByRole('radio', { name: 'High' }).isChecked()).toBe(true);
    await take_picture(page, 'again');
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    const request = await sent(page, 'start_gui_inputs');
    expect(request).toMatchObject({
      quality: 'high',
      projectsRoot: '/media/ann/big',
      gpuSelection: { localDeviceId: 'radeon-780m' },
      generationPolicy: { autoRetryEnabled: false, frameSamplingFps: 1.5 },
      inputs: { items: [{ imageMatchingStrategy: 'sequential', confirmedImageOrder: true, identity: 'identity of detail-photos' }] },
    });
    expect(request.inputs.items).toHaveLength(1);
    await page.getByRole('button', { name: 'New model' }).click();
    await page.getByRole('region', { name: 'harbour.mp4' }).waitFor();
  }));

test('how long it takes is told of the card that is chosen', () =>
  with_window({ scene: 'two_cards' }, async (page) => {
    await drop(page, 'courtyard-walk.mp4');
    await page.getByLabel('Graphics card').selectOption('radeon-780m');
    const asked = async () => (await sent(page, 'estimate_material_inputs')).gpuSelection.localDeviceId;
    await expect.poll(asked).toBe('radeon-780m');
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByLabel('Graphics card', { exact: true }).selectOption('radeon-780m'); // from now on for all
    await expect.poll(() => sent(page, 'set_gpu_settings')).toMatchObject({ hardware: { defaultGpu: { localDeviceId: 'radeon-780m' } } });
  }));

test('who has to choose another card is led to where the cards are', () =>
  with_window({ scene: 'card_taken_out' }, async (page) => {
    await drop(page, 'courtyard-walk.mp4');
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Other card…' }).click();
    await expect.poll(() => page.evaluate(() => (document.activeElement as any)?.name)).toBe('card');
    await page.getByLabel('Graphics card', { exact: true }).selectOption('radeon-780m');
    await take_picture(page, 'other-card');
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect((await sent(page, 'start_gui_inputs')).gpuSelection.localDeviceId).toBe('radeon-780m');
  }));

test('why captures cannot be added to a model is told in the language of the user', () =>
  with_window({ scene: 'moved_captures' }, async (page) => {
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Add captures…' }).click();
    await page.getByRole('alert').getByText('The pictures of this imported COLMAP project are missing').waitFor();
  }));

test('a generation that has stopped stays so, also when an older list arrives afterwards', () =>
  with_window({ scene: 'slow_list' }, async (page) => {
    const lists = async () => (await calls(page)).filter(({ name }) => name === 'get_project_overview').length;
    await happen(page, 'list-arrived');
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await update_task(page, { status: 'cancelling' });
    await update_task(page, { status: 'cancelled', stage: 'cancelled' });
    await page.getByRole('button', { name: 'Continue' }).waitFor();
    expect(await lists()).toBe(2);
    await happen(page, 'list-arrived');
    await expect.poll(lists).toBe(3); // the older one has been read
    expect(await page.getByRole('button', { name: 'Stop' }).count()).toBe(0);
  }));

test('captures that wait for another model are still there when the window was closed in between', () =>
  with_window({ scene: 'running' }, async (page) => {
    const kept_qualities = () =>
      page.evaluate(
        () =>
          new Promise((tell) => {
            const opened = indexedDB.open('drafts', 1);
            opened.onsuccess = () => {
              const drafts = opened.result.transaction('of-models').objectStore('of-models').getAll();
              drafts.onsuccess = () => tell(drafts.result.map(({ quality }) => quality));
            };
          }),
      );
    await drop(page, 'courtyard-walk.mp4', 'detail-photos');
    await page.getByRole('radio', { name: 'Unordered' }).click();
    await page.getByText('Fast', { exact: true }).click();
    await expect.poll(kept_qualities).toEqual(['fast']);
    await page.reload();
    await page.getByText('268 pictures will be used').waitFor();
    expect(await page.getByRole('radio', { name: 'Unordered' }).getAttribute('aria-checked')).toBe('true');
    for (const name of ['courtyard-walk.mp4', 'detail-photos']) await page.getByRole('button', { name: `Remove ${name}` }).click();
    await page.getByText('Drop a video or photos here').waitFor();
    await expect.poll(kept_qualities).toEqual([]);
  }));

test('a generation is followed, stopped and continued, and the model opens when it is done', () =>
  with_window({ scene: 'running' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByText('step 6,400 of 15,000').waitFor();
    await page.getByText('396 of 402').waitFor();
    expect((await calls(page)).filter(({ name }) => name === 'get_project_task_detail')).toHaveLength(1);
    const bar = page.locator('main').getByRole('progressbar');
    await update_task(page, { current: 9000, elapsed_ms: 960_000, eta_seconds: 240 });
    await page.getByText('step 9,000 of 15,000').waitFor();
    await update_task(page, { current: 9100, eta_seconds: 960 });
    await page.getByText('step 9,100 of 15,000').waitFor();
    expect(await bar.getAttribute('aria-valuenow')).toBe('80');

    // These aren't pictures yet.
    await update_task(page, { stage: 'extractingFrames', substage: 'videoTimestamps', current: 90, total: 302, unit: 'frames' });
    await page.getByText('Extracting pictures').waitFor();
    expect(await page.getByText('90 of 302').count()).toBe(0);
    await update_task(page, { stage: 'trainingSplats', substage: null, current: 9100, total: 15_000, unit: 'steps' });

    // Training can't go on where it was, so it isn't stopped by a slip of the hand.
    await page.getByRole('button', { name: 'Stop' }).click();
    await page.getByText('9,100 steps of training will be lost.').waitFor();
    expect(await sent(page, 'cancel_shared_task')).toBeUndefined();
    await page.getByRole('button', { name: 'Stop training' }).click();
    await page.locator('main').getByText('Stopping').waitFor();
    await update_task(page, { status: 'cancelled' });
    await page.getByText('Camera positions are kept. About 20 min left.').waitFor();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await page.getByRole('listitem').filter({ hasText: /Camera positions\s*396 of 402/ }).waitFor();
    expect(await page.locator('[aria-current=step]').innerText()).toContain('Training');
  }));

test('what was opened or refused on one page is not on the next', () =>
  with_window({ scene: 'out_of_memory' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Log' }).click();
    await page.getByLabel('Log').filter({ hasText: /Training$/ }).waitFor(); // as the run's journal ends
    expect(await page.getByLabel('Log').innerText()).not.toMatch(/Training\s+Training/);
    await page.getByRole('option', { name: 'Harbour' }).click();
    await page.getByText('Stopped.').waitFor();
    expect(await page.getByLabel('Log').count()).toBe(0);
  }));

test('a generation that was just started can be deleted, and its page goes with it', () =>
  with_window({}, async (page) => {
    await drop(page, 'courtyard-walk.mp4');
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await update_task(page, { status: 'cancelled', stage: 'cancelled' });
    await page.getByRole('button', { name: 'Delete…' }).click();
    await page.getByRole('button', { name: 'Delete', exact: true }).click();
    await page.getByText('Drop a video or photos here').waitFor();
  }));

test('a stopped generation goes on with the card that is shown', async () => {
  const card = async (page: Page) => (await sent(page, 'resume_gui_task')).gpuSelection.localDeviceId;
  await with_window({ scene: 'stopped_on_the_other_card' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    expect(await page.getByLabel('Graphics card').inputValue()).toBe('radeon-780m');
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect(await card(page)).toBe('radeon-780m');
  });
  await with_window({ scene: 'lost_card' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect(await card(page)).toBe('geforce-4070');
    expect(await sent(page, 'get_gpu_settings')).toEqual({ refresh: true });
  });
});

test('another card is offered where it helps, and the time is that of the chosen one', () =>
  with_window({ scene: 'out_of_memory' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    const cards = page.getByLabel('Graphics card');
    await expect.poll(() => cards.evaluate((select: any) => select.selectedOptions[0]?.text)).toBe('Other card…');
    await cards.selectOption('radeon-780m');
    const asked = async () => (await sent(page, 'estimate_project_runtime')).gpuSelection.localDeviceId;
    await expect.poll(asked).toBe('radeon-780m');
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    expect((await sent(page, 'resume_gui_task')).gpuSelection.localDeviceId).toBe('radeon-780m');
  }));

test('a generation that ended before it had a project is there, and can be deleted', () =>
  with_window({ scene: 'ended_early' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Continue' }).waitFor();
    await page.getByRole('button', { name: 'Delete…' }).click();
    await page.getByRole('button', { name: 'Delete', exact: true }).click();
    await page.getByText('Drop a video or photos here').waitFor();
    expect(await page.getByRole('option', { name: 'Courtyard walk' }).count()).toBe(0);
  }));

test('a generation whose drive was taken away stays, and shows the folder that it misses', () =>
  with_window({ scene: 'running' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await page.evaluate(() => ((globalThis as any).stand_in.world.projects = []));
    const error = { code: 'pipeline_failed', message: 'No space left on device' } as TaskError;
    await update_task(page, { status: 'failed', stage: 'failed', error });
    await page.getByRole('button', { name: 'Continue' }).waitFor();
    await page.getByRole('button', { name: 'Show folder' }).click();
    expect(await sent(page, 'reveal_file')).toEqual({ path: '/home/ann/Documents/Torvane' });
    expect(await page.getByRole('option').count()).toBe(1);
  }));

test('a report is shown before it is sent', () =>
  with_window({ scene: 'out_of_memory' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Send report…' }).click();
    await page.getByText('brush_out_of_memory').waitFor();
    expect(await sent(page, 'send_error_report')).toBeUndefined();
    await page.getByRole('button', { name: 'Send', exact: true }).click();
    await page.getByText('the report was sent').waitFor();
  }));
