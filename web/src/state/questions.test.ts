import { expect, test } from 'vitest';
import { is_answered } from './questions';

test('an answer can be taken back', () => {
  const accept = { label: '', answer: { confirmedSmallImages: true } };
  const few = { key: 'small_images' as const, title: '', description: '', count: 5, options: [accept] };
  expect([{}, { confirmedSmallImages: true }, { confirmedSmallImages: false }].map((answers) => is_answered(few, answers)))
    .toEqual([false, true, false]);
});
