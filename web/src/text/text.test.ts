import { expect, test } from 'vitest';
import { question_in, text_in, translated } from './text';

test('a text comes in the language that is asked for', () => {
  expect(text_in('zh', '新建模型')).toBe('新建模型');
  expect(text_in('en', '新建模型')).toBe('New model');
  expect(text_in('en', '没有 {n}', { n: 5 })).toBe('没有 5');
  expect(question_in('en', 'dialog.smallSequence', 12)).toContain('only 12 images');
});

test('what the program has put together is understood again', () => {
  const english: [string, string][] = [
    ['正在匹配图像', 'Matching pictures'],
    ['已提取 12 帧', '12 pictures were taken'],
    ['正在准备训练图片：全景图片 1/2，六面图片 3/12', 'Preparing the training pictures: panoramas 1/2, their faces 3/12'],
    ['视频无效：无法读取视频时长', "The video can't be used: its length can't be read"],
    ['/照片/全景图片', '/照片/全景图片'],
  ];
  for (const [chinese, text] of english) {
    expect(translated('en', chinese)).toBe(text);
    expect(translated('zh', chinese)).toBe(chinese);
  }
  // Some refusals exist only in English.
  expect(translated('zh', 'Task does not exist')).toMatch(/\p{Script=Han}/u);
});
