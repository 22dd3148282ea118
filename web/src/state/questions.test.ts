import { expect, test } from 'vitest';
import { is_answered, still_asked } from './questions';

test('an answer can be taken back', () => {
  const accept = { label: '', answer: { confirmedSmallImages: true } };
  const few = { key: 'small_images' as const, title: '', description: '', count: 5, options: [accept] };
  expect([{}, { confirmedSmallImages: true }, { confirmedSmallImages: false }].map((answers) => is_answered(few, answers)))
    .toEqual([false, true, false]);
});

test('what was said of other files is forgotten', () => {
  const panorama = { label: '', answer: { projection: 'equirectangular' as const } };
  const kind = { key: 'input_projection' as const, title: '', description: '', count: 5, options: [panorama] };
  const answers = { projection: 'equirectangular' as const, confirmedSmallImages: true };
  expect(still_asked(answers, [kind])).toEqual({ projection: 'equirectangular' });
  expect(still_asked(answers, [])).toEqual({});
});
