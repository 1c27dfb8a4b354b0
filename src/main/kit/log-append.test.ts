/*
 * Exercises the appender on real files in a temporary folder, with limits of a few bytes so that
 * single lines trigger rotation. Results are read back from the disk, since a refused line shows
 * only as false.
 */
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { appendLine } from './log-append.ts';

const read = (file: string) => fs.readFileSync(file, 'utf8');

test.each([
  ['a link', fs.symlinkSync],
  ['a hard link', fs.linkSync],
  ['a pipe', (_: string, log: string) => execFileSync('mkfifo', [log])],
])('never writes through %s', (_, plant) => {
  const folder = tempFolder({ victim: 'mine' });
  // Both kinds of link join the log to the victim, while the pipe ignores it. Each is turned down
  // by its file type or link count before it is opened.
  plant(path.join(folder, 'victim'), path.join(folder, 'log'));
  expect(appendLine(path.join(folder, 'log'), 'line\n')).toBe(false);
  expect(read(path.join(folder, 'victim'))).toBe('mine');
});

test('keeps two older files, all owner-only', () => {
  const log = path.join(tempFolder({ log: '' }), 'log');
  // The empty log takes the first line without rotating. Each later line would pass 6 bytes, so it
  // shifts the files by one, and the fourth pushes "one" out.
  for (const line of ['one\n', 'two\n', 'three\n', 'four\n']) appendLine(log, line, { max: 6 });
  const files = [log, `${log}.1`, `${log}.2`];
  expect(files.map(read)).toEqual(['four\n', 'three\n', 'two\n']);
  expect(files.map((file) => fs.statSync(file).mode & 0o777)).toEqual([0o600, 0o600, 0o600]);
});

test('of an oversized file only the last whole lines are kept', () => {
  // At 36 bytes the file exceeds twice the limit, so only its last 10 bytes are read: four x, a
  // newline and "last" with its own. The cut line is dropped.
  const log = path.join(tempFolder({ log: `${'x'.repeat(30)}\nlast\n` }), 'log');
  appendLine(log, 'new\n', { max: 10 });
  expect([read(log), read(`${log}.1`)]).toEqual(['new\n', 'last\n']);
});

test('an older file that is a folder costs the live contents, not the limit', () => {
  // The folder at log.1 makes the rotation fail, and the live file is then emptied in place.
  const log = path.join(tempFolder({ log: 'old old\n', 'log.1/x': '' }), 'log');
  appendLine(log, 'a very long line\n', { max: 10, maxLine: 6 });
  expect(read(log)).toBe('a very… (17 characters)\n');
});
