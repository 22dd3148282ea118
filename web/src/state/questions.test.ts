import { expect, test } from 'vitest';
import type { MaterialAnalysis } from '../program/records';
import { is_answered, questions_about, type Answers } from './questions';

const ordinary = {
  sourceIdentity: '', unsupported: false, confirmedErp: false, requiresChoice: false, supportedErp: false, reason: '',
  previewJpeg: [],
};
const video = { duration: 60, width: 1920, height: 1080, fps: 30, totalFrames: 1800, codec: 'h264', rotation: 0, pixelFormat: '', hasAlpha: false };

function found(photos: number, detection: Partial<typeof ordinary> = {}): MaterialAnalysis {
  const imageSequence = { imageCount: photos, width: 1, height: 1, hasAlpha: false, requiresLargeSequenceConfirmation: false };
  return {
    id: 'a', identity: 'i', legacyIdentity: null, dimensions: [], plan: null,
    video: photos ? null : video,
    imageSequence: photos ? imageSequence : null,
    projectionDetection: { ...ordinary, ...detection },
  };
}

test.each<[string, MaterialAnalysis, Answers, boolean, string[]]>([
  ['a video', found(0), {}, false, []],
  ['few photos', found(29), {}, false, ['few']],
  ['enough photos', found(30), {}, false, []],
  ['many photos', found(100), {}, false, []],
  ['more than many photos', found(101), {}, false, ['order']],
  ['what may be a panorama', found(0, { requiresChoice: true }), {}, false, ['projection']],
  ['what is certainly a panorama', found(0, { requiresChoice: true, confirmedErp: true }), {}, false, []],
  // Added to a finished model.
  ['an addition', found(0), {}, true, ['camera']],
  ['an addition of few photos', found(10), {}, true, ['camera']],
  ['an addition of many photos', found(200), {}, true, ['camera', 'order']],
  ['a panorama as an addition', found(0, { confirmedErp: true }), {}, true, []],
  ['one by the user', found(0, { requiresChoice: true }), { projection: 'equirectangular' }, true, ['projection']],
])('%s', (_, analysis, answers, is_addition, keys) => {
  expect(questions_about(analysis, answers, is_addition).map(({ key }) => key)).toEqual(keys);
});

test('a panorama is only offered where it can be used, and an answer can be taken back', () => {
  const options = (supportedErp: boolean) =>
    questions_about(found(0, { requiresChoice: true, supportedErp }), {}, false)[0]!.options.length;
  expect([options(false), options(true)]).toEqual([1, 2]);

  const [few] = questions_about(found(5), {}, false);
  expect([{}, { confirmedSmallImages: true }, { confirmedSmallImages: false }].map((answers) => is_answered(few!, answers)))
    .toEqual([false, true, false]);
});
