import { execFileSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { codedError } from '../../shared/errors.ts';
import { appendLine } from './log-append.ts';
import { clearOldLogs, createLog } from './log-file.ts';
import { describeArgv, helperError, helperReply } from './log-words.ts';
import { guardStdio, makeFatalHandler } from './stdio-guard.ts';

const read = (file: string) => fs.readFileSync(file, 'utf8');

describe('appendLine', () => {
  test.each([
    ['a link', fs.symlinkSync],
    ['a hard link', fs.linkSync],
    ['a pipe', (_: string, log: string) => execFileSync('mkfifo', [log])],
  ])('never writes through %s', (_, plant) => {
    const folder = tempFolder({ victim: 'mine' });
    plant(path.join(folder, 'victim'), path.join(folder, 'log'));
    expect(appendLine(path.join(folder, 'log'), 'line\n')).toBe(false);
    expect(read(path.join(folder, 'victim'))).toBe('mine');
  });

  test('keeps two older files, all owner-only', () => {
    const log = path.join(tempFolder({ log: '' }), 'log');
    for (const line of ['one\n', 'two\n', 'three\n', 'four\n']) appendLine(log, line, { max: 6 });
    const files = [log, `${log}.1`, `${log}.2`];
    expect(files.map(read)).toEqual(['four\n', 'three\n', 'two\n']);
    expect(files.map((file) => fs.statSync(file).mode & 0o777)).toEqual([0o600, 0o600, 0o600]);
  });

  test('of an oversized file only the last whole lines are kept', () => {
    const log = path.join(tempFolder({ log: `${'x'.repeat(30)}\nlast\n` }), 'log');
    appendLine(log, 'new\n', { max: 10 });
    expect([read(log), read(`${log}.1`)]).toEqual(['new\n', 'last\n']);
  });

  test('an older file that is a folder costs the live contents, not the limit', () => {
    const log = path.join(tempFolder({ log: 'old old\n', 'log.1/x': '' }), 'log');
    appendLine(log, 'a very long line\n', { max: 10, maxLine: 6 });
    expect(read(log)).toBe('a very… (17 characters)\n');
  });
});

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
  expect([clearOldLogs({ file }), clearOldLogs({ file })]).toEqual(['cleared', 'done']);
  expect(fs.readdirSync(folder).sort()).toEqual(['ostrel_old_logs_cleared', 'victim']);
});

test('private inputs are logged as counts', () => {
  expect(describeArgv(['a.ostrel', 'ostrel://reset?token=1', '-x', 'B.OSTREL'])).toBe(
    '4 arguments: 1 link, 1 flag, 2 SOP files',
  );
  expect([helperReply('OK 12 3.5'), helperReply('OK done')]).toEqual(['OK 12 3.5', '7 characters']);
  expect(helperError({ code: 1, signal: 'SIGTERM', message: '/home/ana' })).toBe('exit code 1, SIGTERM, 9 characters');
});

test('a fault is logged once and quits once; a broken pipe does neither', () => {
  const happened: string[] = [];
  const guard = guardStdio([new EventEmitter()]);
  const onFault = makeFatalHandler({
    guard,
    log: (line) => happened.push(line),
    dispose() {
      throw new Error('worse');
    },
    quit: () => happened.push('quit'),
  });
  for (const fault of [codedError('EPIPE', 'gone'), 'boom', 'boom']) onFault(fault);
  expect(happened).toEqual(['[fatal] uncaughtException: boom', 'quit']);
  expect(guard.consoleOk()).toBe(false);
});
