/*
 * Checks that log summaries carry counts and lengths, such as 9 characters for the path, in place
 * of the private text.
 */
import { expect, test } from 'vitest';
import { describeArgv, helperError } from './log-words.ts';

test('private inputs are logged as counts', () => {
  expect(describeArgv(['a.ostrel', 'ostrel://reset?token=1', '-x', 'B.OSTREL'])).toBe(
    '4 arguments: 1 link, 1 flag, 2 SOP files',
  );
  expect(helperError({ code: 1, signal: 'SIGTERM', message: '/home/ana' })).toBe('exit code 1, SIGTERM, 9 characters');
});
