// Numbers, sizes, times and dates as people say them.
import { preferences, t } from '../state/preferences.svelte';

export const locale = () => (preferences.language === 'zh' ? 'zh-CN' : 'en-GB');

export function count(value: number) {
  return value.toLocaleString(preferences.language === 'zh' ? 'zh-CN' : 'en-US');
}

export const splats = (n: number) => (n === 1 ? t('1 个高斯点') : t('{n} 个高斯点', { n: count(n) }));

export function size(bytes: number) {
  const units = ['KB', 'MB', 'GB', 'TB'];
  let value = Math.max(1, bytes / 1000);
  let unit = 0;
  while (value >= 999.5 && unit < units.length - 1) {
    value /= 1000;
    ++unit;
  }
  return `${value < 10 && unit > 0 ? value.toFixed(1) : Math.round(value)} ${units[unit]}`;
}

// As exact as it is useful: seconds only below ten minutes, minutes below a day.
export function duration(seconds: number) {
  const all = Math.max(0, Math.round(seconds));
  if (all < 60) return t('{s} 秒', { s: all });
  if (all < 600) {
    const values = { min: Math.floor(all / 60), s: all % 60 };
    return values.s ? t('{min} 分 {s} 秒', values) : t('{min} 分钟', values);
  }
  return forecast(all);
}

// How long something will take: never more exact than it is known.
export function forecast(seconds: number) {
  const minutes = Math.max(1, Math.round(seconds / 60));
  if (minutes < 60) return t('{min} 分钟', { min: minutes });
  const rounded = minutes < 600 ? Math.round(minutes / 5) * 5 : Math.round(minutes / 60) * 60;
  const values = { h: Math.floor(rounded / 60), min: rounded % 60 };
  return values.min ? t('{h} 小时 {min} 分钟', values) : t('{h} 小时', values);
}

export function date(text: string, now = new Date()) {
  const then = new Date(text);
  const days = Math.round((midnight(now) - midnight(then)) / 86_400_000);
  if (days === 0) return t('今天');
  if (days === 1) return t('昨天');
  const year = then.getFullYear() === now.getFullYear() || days < 180 ? undefined : 'numeric';
  return then.toLocaleDateString(locale(), { day: 'numeric', month: 'short', year });
}

function midnight(time: Date) {
  return new Date(time.getFullYear(), time.getMonth(), time.getDate()).getTime();
}
