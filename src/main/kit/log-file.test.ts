/*
 * Covers what is kept out of the logs and the removal of old ones. Messages go through a real log,
 * whose write returns the text as it was logged.
 */
import fs from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { clearOldLogs, createLog } from './log-file.ts';

// The cut runs from the first quote to the last one before the fixed words, so quotes nested in
// the text go too. The 200,000 quotes lack those words and pass unchanged without a slow search.
test.each([
  [
    'Unexpected token, ..."the "secret" step"... is not valid JSON',
    'Unexpected token, (text left out) is not valid JSON',
  ],
  [
    '"a" is not valid JSON; "b" is not valid JSON',
    '(text left out) is not valid JSON; (text left out) is not valid JSON',
  ],
  ['the file is not valid JSON', 'the file is not valid JSON'],
  ['"'.repeat(200_000), '"'.repeat(200_000)],
])('text quoted by a failed JSON read stays out of the log (%#)', (message, logged) => {
  expect(createLog('x', { file: path.join(tempFolder(), 'log') }).write(message)).toBe(logged);
});

test('old logs are cleared once, and a link is removed without its target', () => {
  const folder = tempFolder({ 'ostrel_capture.log.2': 'old', victim: 'mine' });
  const file = (name: string) => path.join(folder, `ostrel_${name}.log`);
  fs.symlinkSync(path.join(folder, 'victim'), file('startup'));
  // The first call leaves a marker file, and the second stops as soon as it finds it.
  expect([clearOldLogs({ file }), clearOldLogs({ file })]).toEqual(['cleared', 'done']);
  expect(fs.readdirSync(folder).sort()).toEqual(['ostrel_old_logs_cleared', 'victim']);
});
