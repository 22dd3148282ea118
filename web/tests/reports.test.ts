// What the makers are told: nothing that the user hasn't read or has not agreed to.
import { expect, test } from 'vitest';
import { happen, sent, use_browser, with_window } from './window';

use_browser();

test('a report can be sent when all of it is shown', () =>
  with_window({ scene: 'slow_report' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Send report…' }).click();
    const send = page.getByRole('button', { name: 'Send', exact: true });
    expect(await send.isDisabled()).toBe(true);
    await happen(page, 'report-ready');
    await page.locator('dialog pre').waitFor();
    expect(await sent(page, 'send_error_report')).toBeUndefined();
    await send.click();
    await page.getByRole('dialog').getByRole('alert').waitFor(); // the first try is refused
    await send.click();
    await page.getByText('the report was sent').waitFor();
  }));

test('a generation that cannot go on can be reported', () =>
  with_window({ scene: 'cannot_go_on' }, async (page) => {
    await page.getByRole('option', { name: 'Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'Send report…' }).click();
    await page.locator('dialog pre').waitFor();
    const { failureId } = await sent(page, 'offers_error_report');
    expect(await sent(page, 'prepare_error_report')).toEqual({ failureId });
  }));

test('statistics that stay off are shown so', () =>
  with_window({ scene: 'damaged_statistics' }, async (page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    const box = page.getByRole('checkbox', { name: 'Anonymous statistics' });
    await box.click();
    await expect.poll(() => sent(page, 'set_telemetry_consent')).toEqual({ enabled: true });
    await expect.poll(() => box.isChecked()).toBe(false);
    await page.getByText('They stay off').waitFor();
  }));
