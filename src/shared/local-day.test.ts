import { expect, test, vi } from 'vitest';
import { localDay } from './local-day.ts';

test('a bare day stays that day west of Greenwich, and a moment is on its local day', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(['2024-05-01', '2024-05-01T03:00:00Z', 0, 'soon'].map(localDay)).toEqual([
    '2024-05-01',
    '2024-04-30',
    '1969-12-31',
    '',
  ]);
  vi.unstubAllEnvs();
});
