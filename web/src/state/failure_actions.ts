// What can be done about a failure, as buttons: the program names the steps, the place knows how to
// take them.
import { reveal_file } from '../program/commands';
import type { Failure as Explanation, FailureAction } from '../program/records';
import { running_entry } from './library.svelte';
import { t } from './preferences.svelte';
import { show } from './view.svelte';

export type Steps = Partial<Record<FailureAction, () => unknown>>;

const names: Record<FailureAction, string> = {
  continue: '继续',
  lookAgain: '重新查看',
  newCapture: '用更多图片新建',
  showFolder: '打开文件夹',
  showRunning: '查看',
  otherCard: '选择其他显卡…',
  settings: '设置',
  showLog: '日志',
  sendReport: '发送报告…',
};

// In the order in which they help; `also` are offered in any case.
export function next_steps(told: Pick<Explanation, 'actions' | 'file'>, here: Steps, also: FailureAction[] = []) {
  const running = running_entry();
  const { file } = told;
  const possible: Steps = {
    settings: () => show({ screen: 'settings' }),
    ...(running && { showRunning: () => show({ screen: 'project', id: running.id }) }),
    ...(file && { showFolder: () => reveal_file({ path: file }) }),
    ...here,
  };
  return [...new Set([...told.actions, ...also])].flatMap((action) => {
    const run = possible[action];
    return run ? [{ action, name: t(names[action]), run }] : [];
  });
}
