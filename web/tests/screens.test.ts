// Every screen in every state: in both languages, light and dark, in the smallest and a large window.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { barriers, change_window, drop, take_picture, use_browser, with_window } from './window';

use_browser();

const open = (name: string) => (page: Page) => page.getByRole('option', { name }).click();
const footer = (at: number) => (page: Page) => page.locator('aside footer button').nth(at).click();
const captures = async (page: Page) => {
  await drop(page, 'courtyard-walk.mp4', 'detail-photos');
  await page.locator('.tiers').waitFor();
};

const with_tool = (at: number) => async (page: Page) => {
  await open('Garden pavilion')(page);
  await page.getByRole('toolbar').getByRole('button').nth(at).click();
};

const screens: [string, string, ((page: Page) => Promise<unknown>)?][] = [
  ['new-empty', 'empty'],
  ['new', '', captures],
  ['new-no-card', 'no_card', captures],
  ['new-nothing-trains', 'nothing_trains', captures],
  ['new-refused-card', 'refused_card', captures],
  ['new-two-cards', 'two_cards', captures],
  ['new-no-engine', 'no_engine', captures],
  ['new-while-another-runs', 'running', captures],
  ['new-bad-captures', '', async (page) => {
    await drop(page, 'broken.mp4', 'mixed-sizes', 'notes.txt', 'few-photos', 'insta.mp4', 'gone.mp4');
    await page.locator('.tiers').waitFor();
  }],
  ['new-long-names', 'long_names', (page) => drop(page, `${'courtyard-'.repeat(19)}walk.mp4`)],
  ['new-addition', '', async (page) => {
    await open('Garden pavilion')(page);
    await page.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: 'Add captures' }).click();
    await captures(page);
  }],
  ['import', 'running', (page) => drop(page, 'old-mill.ply', 'old-mill.spz')],
  ['starting', 'starting', open('Courtyard walk')],
  ['running', 'running', open('Courtyard walk')],
  ['running-log', 'running', async (page) => {
    await open('Courtyard walk')(page);
    await page.getByText('Activity').click();
    await page.getByText('Log').click();
  }],
  ['running-long-names', 'long_names', open('WWW')],
  ['stopping', 'stopping', open('Courtyard walk')],
  ['not-begun', 'not_begun', open('Courtyard walk')],
  ['stopped', '', open('Harbour')],
  ['out-of-memory', 'out_of_memory', open('Courtyard walk')],
  ['report', 'out_of_memory', async (page) => {
    await open('Courtyard walk')(page);
    await page.getByRole('button', { name: 'Send report…' }).click();
    await page.locator('dialog pre').waitFor();
  }],
  ['too-few-fit', 'too_few_fit', open('Courtyard walk')],
  ['disk-full', 'disk_full', open('Courtyard walk')],
  ['model-select', '', with_tool(2)],
  ['model-crop', '', with_tool(3)],
  ['model-place', '', with_tool(4)],
  ['model-share', '', async (page) => {
    await with_tool(0)(page);
    await page.getByRole('button', { name: 'Share' }).click();
  }],
  ['model-film', '', async (page) => {
    await with_tool(0)(page);
    await page.getByRole('button', { name: 'Share' }).click();
    await page.getByRole('button', { name: 'Video' }).click();
  }],
  ['model-edits-damaged', 'damaged_edits', open('Garden pavilion')],
  ['phone-off', '', footer(0)],
  ['phone', 'phone', footer(0)],
  ['phone-no-network', 'no_network', footer(0)],
  ['settings', 'two_cards', footer(1)],
  ['settings-no-card', 'no_card', footer(1)],
  ['settings-refused-card', 'refused_card', footer(1)],
  ['settings-one-card', 'card_and_processor', footer(1)],
  ['settings-engine-missing', 'no_engine', footer(1)],
  ['settings-update', 'update', footer(1)],
  ['settings-no-addresses', 'no_addresses', footer(1)],
];

const windows = [
  { language: 'en', theme: 'light', size: 'usual' },
  { language: 'zh', theme: 'dark', size: 'usual' },
  { language: 'en', theme: 'dark', size: 'least' },
  { language: 'zh', theme: 'light', size: 'large' },
] as const;

// What doesn't fit where it stands, unless it is cut with dots or scrolls.
function misfits() {
  const is_cut = (element: Element) => {
    const { overflowX, textOverflow } = getComputedStyle(element);
    return textOverflow === 'ellipsis' || overflowX === 'auto' || overflowX === 'scroll';
  };
  return [...document.querySelectorAll('body, body *:not(svg *, option)')]
    .filter((element) => element.scrollWidth > element.clientWidth + 1 && element.clientWidth > 0 && !is_cut(element))
    .map((element) => `${element.tagName}.${element.className}: ${element.textContent!.trim().slice(0, 40)}`);
}

test.each(screens)('%s', (name, scene, act) =>
  with_window({ scene }, async (page) => {
    await act?.(page);
    for (const { language, theme, size } of windows) {
      await change_window(page, language, theme, size);
      const shown = [name, language, theme, size].join('-');
      await take_picture(page, shown);
      expect([shown, await page.evaluate(misfits)]).toEqual([shown, []]);
      if (size === 'usual') expect([shown, await barriers(page)]).toEqual([shown, []]);
      const text = await page.locator('body').innerText();
      const chinese = text.replace('中文', '').match(/.*\p{Script=Han}.*/gu) ?? [];
      if (language === 'en') expect([shown, chinese]).toEqual([shown, []]);
      else expect(chinese.length).toBeGreaterThan(3);
    }
  }),
);
