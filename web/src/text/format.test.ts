import { expect, test, vi } from 'vitest';

vi.stubGlobal('localStorage', { getItem: () => '{"language":"en"}' });
vi.stubGlobal('matchMedia', () => new EventTarget());
const { date } = await import('./format');

test('the last two days have names', () => {
  const now = new Date(2027, 2, 1, 0, 30);
  const times = ['2027-03-01T00:10', '2027-02-28T23:50', '2027-02-27T23:50', '2026-03-01T12:00'];
  expect(times.map((time) => date(time, now))).toEqual(['Today', 'Yesterday', '27 Feb', '1 Mar 2026']);
});
