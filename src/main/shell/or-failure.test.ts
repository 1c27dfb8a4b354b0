import { expect, test } from 'vitest';
import { codedError } from '../../shared/errors.ts';
import { orFailure } from './or-failure.ts';

test('a full disk is told without the system’s code and path', async () => {
  const reply = await orFailure(() => Promise.reject(codedError('ENOSPC', "ENOSPC: write '/home/a/prefs.json'")));
  expect(reply).toEqual({ ok: false, error: expect.stringMatching(/^There isn’t enough free space[^/]*$/) });
});
