// The editor in an outside browser, where nothing is kept but what was saved as a file.
import { expect, test } from 'vitest';
import { make_scene } from '../src/program/fake/scene';
import { use_browser, with_window } from './window';

use_browser();

test('who would lose edits is asked first, and nobody else', () =>
  with_window({}, async (page) => {
    const questions: string[] = [];
    page.on('dialog', (dialog) => {
      questions.push(dialog.type());
      void dialog.accept();
    });
    const open = async () => {
      await page.goto('https://pages.test/editor.html');
      const buffer = Buffer.from(make_scene(3000));
      await page.locator('input[type=file]').setInputFiles({ name: 'garden.ply', mimeType: '', buffer });
      await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
      await page.getByRole('button', { name: 'Select' }).click();
      await page.keyboard.press('Control+i');
      await page.keyboard.press('Delete');
      await page.getByText('0 splats').waitFor();
    };
    await open();
    await open();
    expect(questions).toEqual(['beforeunload']);
    await page.keyboard.press('Control+z');
    await page.reload();
    expect(questions).toEqual(['beforeunload']);
  }));
