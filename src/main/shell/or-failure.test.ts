import { expect, test } from 'vitest';
import { codedError } from '../../shared/errors.ts';
import { orFailure } from './or-failure.ts';

test.each([
  ['ENOSPC', /^There isn’t enough free space[^/]*$/],
  ['ENOENT', /^That couldn’t be done just now \(ENOENT\)[^/]*$/],
])('%s is told without the system’s own words and path', async (code, sentence) => {
  const reply = await orFailure(() => Promise.reject(codedError(code, `${code}: write '/home/a/prefs.json'`)));
  expect(reply).toEqual({ ok: false, error: expect.stringMatching(sentence) });
});
