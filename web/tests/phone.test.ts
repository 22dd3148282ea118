// The phone link as its screen steers it.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { calls, drop, happen, hold_work, sent, use_browser, with_window } from './window';

use_browser();

const phone = (page: Page) => page.locator('aside footer button').first().click();

test('a capture becomes a model with one click, whatever waits in the draft', () =>
  with_window({ scene: 'phone' }, async (page) => {
    await drop(page, 'harbour.mp4');
    await phone(page);
    await page.getByText(/^36 photos · 148 MB · (Today|Yesterday)$/).waitFor();
    await page.getByRole('button', { name: 'Make model' }).first().click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    const { inputs } = await sent(page, 'start_gui_inputs');
    expect(inputs.items.map(({ source }: any) => source.path)).toEqual(['/home/ann/Teapot/photos-of-teapot']);
    await page.getByRole('button', { name: 'New model' }).click();
    await page.getByText('harbour.mp4').waitFor();
    expect(await page.locator('main section', { hasText: 'Teapot' }).count()).toBe(0);
  }));

test('who wants to choose the card each time is asked for phone captures, too', () =>
  with_window({ scene: 'phone_and_two_cards' }, async (page) => {
    await phone(page);
    await page.getByRole('button', { name: 'Make model' }).first().click();
    await page.getByLabel('Graphics card').waitFor();
    expect(await sent(page, 'start_gui_inputs')).toBeUndefined();
  }));

test('why a capture does not become a model is told where it waits', () =>
  with_window({ scene: 'phone_during_import' }, async (page) => {
    await phone(page);
    await page.getByRole('button', { name: 'Make model' }).first().click();
    await page.getByRole('region', { name: 'Teapot' }).waitFor();
    await page.getByRole('alert').getByText('A model is being imported.').waitFor();
  }));

test('the link is switched on and off, and forgets a phone', () =>
  with_window({ scene: 'phone' }, async (page) => {
    await phone(page);
    await page.getByRole('button', { name: 'Turn off' }).click();
    await page.getByRole('button', { name: 'Turn on' }).click();
    await page.getByAltText('Pairing code').waitFor();
    await page.getByRole('button', { name: 'Remove Blue phone' }).click();
    await page.getByRole('button', { name: 'Remove Blue phone' }).waitFor({ state: 'detached' });
  }));

test('why the link cannot be switched on stays to be read', () =>
  with_window({ scene: 'no_port' }, async (page) => {
    await phone(page);
    await page.getByRole('button', { name: 'Turn on' }).click();
    const asked = (await calls(page)).length;
    await expect.poll(async () => (await calls(page)).length).toBeGreaterThan(asked + 2);
    await page.getByRole('alert').getByText('No free network port').waitFor();
  }));

test('the background of photos is removed, and that can be stopped', () =>
  with_window({ scene: 'phone' }, async (page) => {
    await phone(page);
    const remove = page.getByRole('button', { name: 'Remove background' });
    await hold_work(page, true);
    await remove.click();
    await page.getByText(/Removing the background: \d+ of 36/).waitFor();
    await page.getByRole('button', { name: 'Cancel' }).click();
    await hold_work(page, false);
    await remove.click();
    await page.getByText('without background').waitFor();
    expect(await remove.count()).toBe(0);
  }));

test('why a background could not be removed is told to those who have left meanwhile', () =>
  with_window({ scene: 'no_memory_for_cutout' }, async (page) => {
    await phone(page);
    await page.getByRole('button', { name: 'Remove background' }).click();
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('heading', { name: 'Settings' }).waitFor();
    await happen(page, 'cutout-failed');
    await phone(page);
    await page.getByRole('alert').getByText('Not enough memory').waitFor();
  }));
