import { guardStdio } from '../../src/main/kit/stdio-guard.ts';
import type { Run } from '../../src/main/shell/run.ts';
import { fakeClock } from './fake-clock.ts';

/** A run that keeps its log lines in a list and never touches the process. */
export function fakeRun(given: Partial<Omit<Run, 'clock'>> = {}) {
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const run = {
    args: [],
    workingFolder: '/',
    platform: 'linux',
    modelHub: null,
    clock: fakeClock(),
    log,
    submitLog: log,
    schemaLog: () => {},
    print: log,
    stdio: guardStdio([]),
    clearOldLogs: () => 'done',
    block() {},
    onUncaught() {},
    onRejection() {},
    ...given,
  } satisfies Run;
  return { ...run, lines };
}
