/*
 * Feeds one broken pipe and then the same fault twice through a single handler, and collects log
 * lines and quits in one list, so that their order shows too.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { codedError } from '../../shared/errors.ts';
import { guardStdio, makeFatalHandler } from './stdio-guard.ts';

test('a fault is logged once and quits once; a broken pipe does neither', () => {
  const happened: string[] = [];
  const guard = guardStdio([new EventEmitter()]);
  const onFault = makeFatalHandler({
    guard,
    log: (line) => happened.push(line),
    // Throws to prove that a failing dispose does not keep quit from running.
    dispose() {
      throw new Error('worse');
    },
    quit: () => happened.push('quit'),
  });
  for (const fault of [codedError('EPIPE', 'gone'), 'boom', 'boom']) onFault(fault);
  expect(happened).toEqual(['[fatal] uncaughtException: boom', 'quit']);
  expect(guard.consoleOk()).toBe(false);
});
