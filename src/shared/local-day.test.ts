/*
 * Runs localDay over dates, a moment, a number and unusable text under a fixed time zone.
 */
import { expect, test, vi } from 'vitest';
import { localDay } from './local-day.ts';

test('a bare day stays that day west of Greenwich, a moment is on its local day, and what is no day has none', () => {
  // 03:00 UTC is 20:00 the previous evening here in May.
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(['2024-05-01', '2024-05-01T03:00:00Z', 0, 'soon', '2024-02-30'].map(localDay)).toEqual([
    '2024-05-01',
    '2024-04-30',
    '1969-12-31',
    '',
    '',
  ]);
  vi.unstubAllEnvs();
});
