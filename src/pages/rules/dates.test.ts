/*
 * Pins the short form to the date as written in the stamp, and the long form to the reader's local
 * day.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { formatShortDate, longLocalDate } from './dates.ts';

test.each([
  ['2024-03-07T23:00:00Z', 'Mar 7, 2024'],
  ['2024-13-07', '13/7/2024'],
  ['2024-03', ''],
])('"%s" is short "%s"', (stamp, text) => {
  expect(formatShortDate(stamp)).toBe(text);
});

test('a date without a time is the same day west of Greenwich', () => {
  // Midnight UTC is still the evening before in this zone, so a bare date read as UTC would show
  // March 6.
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(longLocalDate('2024-03-07')).toBe(longLocalDate('2024-03-07T12:00:00'));
  expect(longLocalDate('last spring')).toBe('');
});
