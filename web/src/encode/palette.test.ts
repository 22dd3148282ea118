import { expect, test } from 'vitest';
import { make_palette } from './palette';

test('the entries of a palette are used while rows differ', () => {
  // A few rows differ most. They would get most entries, and have no use for them.
  const rows = new Int16Array(3000).map((_, i) => (i < 30 ? i * 1000 : (i * i * 37) % 1009));
  const { entries } = make_palette(rows, 3, 512, () => {});
  expect(entries.length / 3).toBeGreaterThan(500);
});
