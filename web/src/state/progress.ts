// What a generation is doing, in the words of the list and of its own screen.
import type { PipelineStage } from '../program/records';
import { count, date, forecast, splats } from '../text/format';
import type { Entry, Task } from './library.svelte';
import { t } from './preferences.svelte';

const stage_names: Record<PipelineStage, string> = {
  created: '正在准备',
  probingVideo: '正在查看视频',
  planningFrames: '正在选择画面',
  extractingFrames: '正在提取图片',
  extractingFeatures: '正在寻找特征',
  matching: '正在匹配图片',
  reconstructing: '正在计算相机位置',
  validatingReconstruction: '正在检查相机位置',
  trainingSplats: '正在训练',
  exporting: '正在保存模型',
  completed: '即将完成',
  failed: '即将结束',
  cancelled: '即将结束',
};

export function stage_name(task: Task | null) {
  if (task?.status === 'cancelling') return t('正在停止');
  return t(stage_names[task?.stage ?? 'created']);
}

export function seconds_left({ task }: Entry) {
  return task && task.status !== 'cancelling' ? task.eta_seconds : null;
}

// The share of its time that is over, in percent. Percentages of steps say little about that.
export function share_done({ task }: Entry) {
  if (!task || task.eta_seconds === null) return null;
  const spent = task.elapsed_ms / 1000;
  return (100 * spent) / (spent + task.eta_seconds) || null;
}

// How far the present step is: "step 6,400 of 15,000".
export function step_count({ current, total, unit, status, substage }: Task) {
  if (current === null || !total || status === 'cancelling') return '';
  if (substage?.endsWith('Timestamps')) return ''; // all frames of a video, of which few become pictures
  const values = { n: count(current), total: count(total) };
  return unit === 'steps' ? t('第 {n} 步，共 {total} 步', values) : t('{n} / {total}', values);
}

// Under a model's name in the list.
export interface Line {
  text: string;
  left?: string;
  warns?: boolean;
}

export function row_line(entry: Entry): Line {
  const { project, task, status } = entry;
  if (status === 'completed') {
    const when = date(project?.completedAt ?? project?.createdAt ?? task!.created_at);
    return { text: project?.splatCount ? `${when} · ${splats(project.splatCount)}` : when };
  }
  if (status === 'running') {
    const seconds = seconds_left(entry);
    const left = seconds === null ? undefined : t('还需 {time}', { time: forecast(seconds) });
    return { text: short_name(task), left };
  }
  if (task?.status === 'created') return { text: t('尚未开始'), warns: true };
  if (status === 'failed') return { text: t('失败'), warns: true }; // its page says whether it can go on
  return { text: t('已停止 · 可以继续'), warns: true };
}

// The steps that a person follows, each with the stages that belong to it.
export const steps: { name: string; kept: string; stages: PipelineStage[] }[] = [
  { name: '图片', kept: '图片已保留。', stages: ['created', 'probingVideo', 'planningFrames', 'extractingFrames'] },
  { name: '特征', kept: '图片特征已保留。', stages: ['extractingFeatures'] },
  { name: '匹配', kept: '图片匹配已保留。', stages: ['matching'] },
  { name: '相机位置', kept: '相机位置已保留。', stages: ['reconstructing', 'validatingReconstruction'] },
  { name: '训练', kept: '训练结果已保留。', stages: ['trainingSplats'] },
  { name: '完成', kept: '', stages: ['exporting', 'completed'] },
];

// There is little room in the list: a step is named there as among the others on its own screen.
function short_name(task: Task | null) {
  const stage = task?.stage ?? 'created';
  const step = steps.slice(0, -1).find(({ stages }) => stages.includes(stage));
  return !step || stage === 'created' || task?.status === 'cancelling' ? stage_name(task) : t(step.name);
}

export function step_of(stage: PipelineStage | null) {
  return Math.max(0, steps.findIndex(({ stages }) => stages.includes(stage ?? 'created')));
}
