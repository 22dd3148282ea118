// The list, the keyboard, and what the window remembers.
import { expect, test } from 'vitest';
import { change_window, drop, happen, sent, take_picture, update_task, use_browser, will_pick, with_window } from './window';

use_browser();

test('everything can be done by keyboard', () =>
  with_window({}, async (page) => {
    const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim() ?? '');
    const tab_to = async (name: string) => {
      for (let steps = 0; !(await focused()).startsWith(name); ++steps) {
        expect(steps).toBeLessThan(40);
        await page.keyboard.press('Tab');
      }
    };
    await page.keyboard.press('Control+o');
    await page.getByText('214 photos').waitFor();
    await tab_to('Ordered');
    for (const next of ['Unordered', 'Ordered', 'Unordered']) {
      await page.keyboard.press('ArrowRight');
      expect(await focused()).toBe(next);
    }
    await page.getByText('You can stop at any time').waitFor();
    await tab_to('Generate');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await tab_to('Stop');
    expect((await sent(page, 'start_gui_inputs')).inputs.items[1].imageMatchingStrategy).toBe('exhaustive');
  }));

test('the list is searched and walked through by keyboard, and a model goes to the trash', () =>
  with_window({}, async (page) => {
    const rows = page.getByRole('option');
    await page.keyboard.press('Control+f');
    await page.keyboard.type('BLUE v');
    await expect.poll(() => rows.count()).toBe(1);
    await page.keyboard.press('Enter');
    await page.getByRole('heading', { name: 'Blue vase' }).waitFor();
    await page.keyboard.press('Escape');
    await expect.poll(() => rows.count()).toBe(5);

    await rows.first().focus();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Delete');
    await page.getByText('Delete Blue vase?').waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    expect(await sent(page, 'delete_project')).toBeUndefined();
    await rows.nth(2).press('Delete');
    await page.getByRole('button', { name: 'Delete', exact: true }).click();
    await expect.poll(() => rows.count()).toBe(4);
    await expect.poll(() => rows.nth(2).evaluate((row) => row === document.activeElement)).toBe(true);
    expect(await page.getByRole('heading', { name: 'Blue vase' }).count()).toBe(1); // another was deleted

    await page.keyboard.press('F9');
    await page.getByText('Garden pavilion').waitFor({ state: 'detached' });
    await page.getByRole('option', { name: 'Garden pavilion' }).waitFor();
    await page.keyboard.press('F9');
    await page.getByText('Garden pavilion').waitFor();
  }));

test('the keyboard goes on where something has opened, and back when it is closed', () =>
  with_window({}, async (page) => {
    const focus = page.locator(':focus');
    await page.getByRole('option', { name: 'Harbour' }).press('Enter');
    await expect.poll(() => focus.innerText()).toBe('Harbour, 360°');
    const ask = page.getByRole('button', { name: 'Delete…' });
    await ask.press('Enter');
    await page.getByRole('dialog').waitFor();
    await page.keyboard.press('Escape');
    await expect.poll(() => focus.innerText()).toBe('Delete…');

    // In a narrow window the list lies over the page for as long as it is used.
    await change_window(page, 'en', 'light', 'least');
    const names = page.getByText('Garden pavilion');
    for (const way_back of ['Escape', 'Shift+Tab Shift+Tab Shift+Tab Shift+Tab Shift+Tab']) {
      await page.keyboard.press('F9');
      await expect.poll(() => focus.innerText()).toContain('Harbour');
      for (const key of way_back.split(' ')) await page.keyboard.press(key);
      await names.waitFor({ state: 'detached' });
    }
  }));

test('a model that was brought back from the trash is there when the window is used again', () =>
  with_window({}, async (page) => {
    const vase = page.getByRole('option', { name: 'Blue vase' });
    const is_away = (away: boolean) =>
      page.evaluate((away) => {
        const { world } = (globalThis as any).stand_in;
        if (away) world.trash = world.projects.splice(1, 1);
        else world.projects.splice(1, 0, ...world.trash);
      }, away);
    await vase.waitFor();
    for (const away of [true, false]) {
      await is_away(away);
      await happen(page, 'focus');
      await vase.waitFor({ state: away ? 'detached' : 'attached' });
    }

    // From another machine, where its task has stayed.
    await page.evaluate(() => {
      const { world } = (globalThis as any).stand_in;
      const id = '10000000-0000-4000-8000-000000000001';
      world.projects.unshift({ ...world.projects[0], id, name: 'Old church', status: 'interrupted', workspaceTaskId: null });
    });
    await happen(page, 'focus');
    await page.getByRole('option', { name: 'Old church' }).click();
    await page.getByRole('button', { name: 'Continue' }).waitFor();
  }));

test('a list that was refused is soon asked for again', () =>
  with_window({ scene: 'list_refused_once' }, async (page) => {
    await page.getByRole('complementary').getByRole('alert').waitFor();
    await page.getByRole('option', { name: 'Blue vase' }).waitFor();
    expect(await page.getByRole('alert').count()).toBe(0);
  }));

test('why nothing can be deleted while a model is made is said', () =>
  with_window({ scene: 'running' }, async (page) => {
    await page.getByRole('option', { name: 'Blue vase' }).press('Delete');
    await page.getByRole('dialog', { name: 'Nothing can be deleted now' }).waitFor();
    await take_picture(page, 'no-deletion');
    await page.getByRole('button', { name: 'Show Courtyard walk' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
  }));

test('what somebody else starts appears in the list', () =>
  with_window({}, async (page) => {
    await page.evaluate(() => {
      const { world, tell } = (globalThis as any).stand_in;
      const started = { ...world.tasks[0], task_id: 'other', project_id: null, input_path: '/a/agent.mp4' };
      world.tasks.unshift(tell({ ...started, status: 'running', stage: 'created' }));
    });
    await page.getByRole('option', { name: 'agent' }).click();
    await page.getByRole('button', { name: 'Stop' }).waitFor();
    await update_task(page, { stage: 'matching' });
    await page.getByRole('option', { name: 'agent' }).getByText('Matches').waitFor();
    await update_task(page, { status: 'cancelled' });
    await page.getByRole('status').getByText('agent has stopped').waitFor({ state: 'attached' });
  }));

test('a model that was finished just now stands first, however long ago it was begun', () =>
  with_window({}, async (page) => {
    await page.getByRole('option', { name: 'Stone path' }).waitFor();
    await page.evaluate(() => {
      const { world, tell } = (globalThis as any).stand_in;
      world.projects.at(-1).completedAt = new Date().toISOString();
      tell(Object.assign(world.tasks[0], { status: 'cancelled' })); // the list is read anew
    });
    await expect.poll(() => page.getByRole('option').first().innerText()).toContain('Stone path');
  }));

test('a generation has one entry, in whatever order its project and its task are told', () =>
  with_window({}, async (page) => {
    // The program names the task, the list names the project, the task names its project.
    const orders = ['task list bound', 'list task bound', 'list bound', 'task bound list', 'bound list', 'task list list bound'];
    for (const [at, order] of orders.entries()) {
      await page.evaluate(
        async ([order, at]) => {
          const { world, tell } = (globalThis as any).stand_in;
          const id = (number: number) => `10000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
          const [first, other] = [world.projects[0], world.tasks.at(-1)];
          const project = { ...first, id: id(at), workspaceTaskId: id(at + 100), name: `start-${at}`, status: 'interrupted', createdAt: new Date().toISOString() };
          const started = { ...other, task_id: id(at + 100), project_id: null, input_path: `/a/start-${at}.mp4`, status: 'running', stage: 'created' };
          const news: Record<string, () => void> = {
            task: () => tell(started),
            list() {
              if (!world.projects.includes(project)) world.projects.unshift(project);
              // Any other task that begins or ends has the list read anew.
              tell(Object.assign(other, { status: other.status === 'completed' ? 'interrupted' : 'completed' }));
            },
            bound: () => tell(Object.assign(started, { project_id: project.id })),
          };
          world.tasks.unshift(started);
          for (const step of order.split(' ')) {
            news[step]!();
            await new Promise((read) => setTimeout(read, 50));
          }
          if (!world.projects.includes(project)) news.list!();
        },
        [order, at] as const,
      );
      const rows = page.getByRole('option', { name: `start-${at}` });
      await rows.first().click();
      await page.getByRole('button', { name: 'Stop' }).waitFor();
      expect(await rows.count(), order).toBe(1);
      await page.evaluate(() => {
        const { world, tell } = (globalThis as any).stand_in;
        tell(Object.assign(world.tasks[0], { status: 'completed', stage: 'completed' }));
      });
    }
  }));

test('language and appearance hold at once and stay', () =>
  with_window({}, async (page) => {
    const theme = () => page.evaluate(() => document.documentElement.dataset.theme);
    await page.getByRole('option', { name: 'Garden pavilion' }).click();
    await page.getByRole('toolbar', { name: 'Tools' }).waitFor();
    expect(await theme()).toBe('light'); // only what lies behind a model is dark
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('radio', { name: 'Dark' }).click();
    await expect.poll(theme).toBe('dark');
    // Who has chosen no language gets the system's, also when that has changed.
    expect(await page.evaluate(() => localStorage.preferences)).toBe('{"appearance":"dark"}');
    await page.getByRole('radio', { name: '中文' }).click();
    await page.getByRole('heading', { name: '设置' }).waitFor();
    await page.reload();
    await page.getByRole('button', { name: '新建模型' }).waitFor();
    expect(await theme()).toBe('dark');
  }));

test('a refused setting says why where it stands, and what really holds is shown', () =>
  with_window({ scene: 'read_only_folder' }, async (page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('button', { name: 'Change…' }).click();
    await page.getByRole('alert').waitFor();
    await page.getByText('/home/ann/Documents/Torvane').first().waitFor();
  }));

test('a missing engine is told once, and nobody is led to where they are', () =>
  with_window({ scene: 'no_trainer' }, async (page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByText("Brush can't be used").waitFor();
    await page.getByRole('alert').getByText('Install the program again').waitFor();
    expect(await page.getByRole('alert').count()).toBe(1);
    expect(await page.getByRole('alert').getByRole('button', { name: 'Settings' }).count()).toBe(0);
  }));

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
    await will_pick(page, '/home/ann/Scans');
    await page.getByRole('button', { name: 'Add…' }).click();
    for (const folder of ['Scans', 'Pictures/detail-photos']) await page.getByText(`/home/ann/${folder}`).waitFor();
    expect((await sent(page, 'set_mcp_settings')).settings.port).toBe(5000);
    await page.getByRole('button', { name: 'Remove /home/ann/Pictures/detail-photos' }).click();
    await page.getByText('/home/ann/Pictures/detail-photos').waitFor({ state: 'detached' });
  }));

test('models whose drive is away are not gone without a word', () =>
  with_window({ scene: 'drive_away' }, async (page) => {
    await page.getByText("can't be found: /home/ann/Documents/Torvane").waitFor();
    await take_picture(page, 'drive-away');
    await drop(page, 'courtyard-walk.mp4');
    const generate = page.getByRole('button', { name: 'Generate' });
    await generate.and(page.locator(':disabled')).waitFor();
    await page.getByText('You can stop at any time').waitFor(); // it has been looked at
    expect(await generate.isEnabled()).toBe(false);
    await page.getByRole('button', { name: 'Settings' }).first().click();
    await page.getByRole('button', { name: 'Change…' }).click();
    await expect.poll(() => page.getByText("can't be found").count()).toBe(0);
    await page.getByRole('button', { name: 'New model' }).click();
    await generate.and(page.locator(':enabled')).waitFor();
  }));
