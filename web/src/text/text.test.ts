import { expect, test } from 'vitest';
import { question_in, text_in } from './text';

test('a text comes in the language that is asked for', () => {
  expect(text_in('zh', '新建模型')).toBe('新建模型');
  expect(text_in('en', '新建模型')).toBe('New model');
  expect(text_in('en', '没有 {n}', { n: 5 })).toBe('没有 5');
  expect(question_in('en', 'dialog.smallSequence', 12)).toContain('only 12 images');
});
