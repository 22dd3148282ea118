// Settings hold at once, and the page shows what holds.
import { expect, test } from 'vitest';
import { sent, use_browser, with_window } from './window';

use_browser();

test('what the program refuses is taken back, and quick changes are all kept', () =>
  with_window({}, async (page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('checkbox', { name: 'Agents' }).click();
    const port = page.getByRole('spinbutton', { name: 'Port' });
    await port.fill('80');
    await port.press('Enter');
    await page.getByRole('alert').waitFor();
    await expect.poll(() => port.inputValue()).toBe('39877');

    // Leaving the field changes the port while the other change is on its way.
    await port.fill('5000');
    await page.getByRole('button', { name: 'Add…' }).click();
    await page.getByText('/home/ann/Pictures/detail-photos').waitFor();
    expect((await sent(page, 'set_mcp_settings')).settings.port).toBe(5000);
  }));
